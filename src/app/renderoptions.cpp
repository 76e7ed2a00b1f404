/*
 * Turns the argument list into checked settings. The first argument picks the input format by its
 * extension, the second the output type and name pattern, and the rest pass through readOption in
 * the order given, so a later option overrides an earlier one. Small lookup templates map
 * lower-case words to values and leave their target alone when no word matches. A refused option
 * comes back as text, which parse prints, while unsupported paths throw. The preview and its
 * target space depend on each other, so they are settled after the last option has been read.
 */
#include "app/renderoptions.h"

#include "app/messages.h"

#include "platform/thread.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string_view>

using namespace DrunVexa;

namespace {

constexpr char usage[] = R"(Where: 
 <source file>                       Path to any input file supported by Vexa
 <output file | file pattern | none> Can either be a PDF file, "none", or a printf style pattern
                                     for a PNG, JPEG or TIFF where %u is replaced with the page
                                     number (starting from 1)
                                     For example:
                                       - "out.pdf", where each page will be rendered
                                         into images within a single pdf "out.pdf".
                                       - "out%u.png", where each page will be rendered
                                         into a series of PNG files (out1.png, out2.png etc.)
                                       - "out%u.tif", where each page will be rendered
                                         into a series of TIFF files (out1.tif, out2.tif etc.)
                                       - "out%u.jpg", where each page will be rendered
                                         into a series of JPEG files (out1.jpg, out2.jpg etc.)
                                     Here, PNG only supports RGB & Gray formats.
                                     Specifying "none" as the file name results in rendering only with no output.
 [ key=value ... ]                   A trailing series of key/value pairs can be provided,
                                     Supported options are:
                                       - pages=<comma-delimited page ranges in form n or n-m>
                                           e.g. "1-10,30,100-" means pages 1-10 inclusive, page 30, pages 100 to end.
                                       - res=<integral resolution for x & y axes>
                                       - xres=<integral resolution for x axis>
                                       - yres=<integral resolution for y axis>
                                       - alpha=<true|false>
                                       - overprintpreview=<true | false> (cannot be used with alpha; forces CMYK output)
                                       - aafactor=<1|2|3|4>
                                       - bigtiff=<true|false>
                                       - targetspace=<rgb | cmyk | gray>
                                       - targetprofile=<path to an RGB or CMYK ICC profile>
                                       - useoutputintent=<true | false> (will override targetspace / targetprofile)
                                           If true, and the input has a PDF CMYK output intent, then the
                                           output intent will be used as the target space.
                                       - optionalcontentevent=<none | view | print | export>
                                       - bandheight=<rendering band height where 128 >= value <= 2048>. Default 512.
                                       - threads=<number of rendering threads where 0 = use maximum, default = 8>
)";

// Ten times what film setters reach; with more, not even a stamp fits into an image.
constexpr long highestResolution = 100000;

// The lambda takes an unsigned char because std::tolower is undefined for negative values other
// than EOF, and bytes above 127 are negative where char is signed.
std::string lowerCase(std::string text) {
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return text;
}

// The whole text must be a number; an empty one is 0.
bool readInteger(const std::string& text, long least, long most, uint32_t& value) {
    // strtol leaves this at the first character that it couldn't use. For "72dpi" that is the "d",
    // so the text is refused although 72 itself would be in range.
    char* end;
    const long number = std::strtol(text.c_str(), &end, 10);
    // A number too big for a long comes back as the largest or smallest long, which lies outside
    // the bounds that the callers pass. Empty text passes the first test as 0, so the lower bound
    // decides: "res=" is refused because 0 is below 1.
    if (*end || number < least || number > most)
        return false;
    value = uint32_t(number);
    return true;
}

// The name is a view and owns no text. Here it refers to string literals, which outlive the lists.
template<class T> struct Choice {
    std::string_view name;
    T value;
};

// The comparison is exact, so callers pass text that is already in lower case. Without a match the
// value keeps what it had, which lets a default survive.
template<class T> bool readChoice(const std::string& text, std::initializer_list<Choice<T>> choices, T& value) {
    for (const Choice<T>& choice : choices)
        if (text == choice.name) {
            value = choice.value;
            return true;
        }
    return false;
}

// The last dot counts, and the dot is part of the extension: "a/b.c/x.OXPS" gives ".oxps", and
// "a.pdf/b" gives ".pdf/b", which matches nothing. A path of fewer than three characters throws
// instead of returning false.
template<class T> bool readExtension(const std::string& path, std::initializer_list<Choice<T>> choices, T& value) {
    if (path.size() < 3)
        throw std::length_error("Cannot determine file extension for path " + path);
    const size_t dot = path.rfind('.');
    // The test for npos must come first. Without it, substr would throw std::out_of_range for a
    // path without a dot, and callers couldn't report an unsupported type.
    return dot != std::string::npos && readChoice(lowerCase(path.substr(dot)), choices, value);
}

} // namespace

void printUsage(const std::string& programName) {
    // The usage text is an argument and not part of the format, because it contains %u, which
    // fprintf would otherwise take for a conversion.
    std::fprintf(stderr, "Usage: %s <source file> <output file or file pattern> [ key=value ... ]\n%s",
                 programName.c_str(), usage);
}

eFormat inputFormatForPath(const std::string& path) {
    const std::initializer_list<Choice<eFormat>> extensions = {
        {".pdf", eFormatPDF},  {".xps", eFormatXPS},      {".ps", eFormatPostScript}, {".eps", eFormatEPS},
        {".svg", eFormatSVG},  {".pcl", eFormatPCL5},     {".pxl", eFormatPCLXL},     {".ijp", eFormatIJPDS},
        {".zip", eFormatPPML}, {".oxps", eFormatOpenXPS}, {".prn", eFormatPRN}};
    // This has no value until an extension matches. The throw below keeps it from being returned
    // unset.
    eFormat format;
    if (!readExtension(path, extensions, format))
        throw std::invalid_argument("Unsupported file type for path " + path);
    return format;
}

// The longer spellings ".tiff" and ".jpeg" are refused. The word "none" has no extension and would
// throw here, so parse deals with it first.
OutputType outputTypeForPath(const std::string& path) {
    using enum OutputType;
    OutputType type;
    if (!readExtension(path, {{".pdf", pdf}, {".tif", tiff}, {".png", png}, {".jpg", jpeg}}, type))
        throw std::invalid_argument("Unsupported render file type for path " + path);
    return type;
}

bool CRenderOptions::parse(const std::vector<std::string>& arguments) {
    // Without arguments the usage text appears alone. With just a source path, a line about the
    // missing output follows it.
    if (arguments.size() < 2) {
        printUsage(programName);
        if (!arguments.empty())
            printMessage("\nThe output is missing. It is a file, a pattern such as page%u.png, or none.");
        return false;
    }
    sourcePath = arguments[0];
    inputFormat = inputFormatForPath(sourcePath);
    outputPath = arguments[1];
    // The word is compared as typed, so "NONE" is taken for a path and throws.
    outputType = outputPath == "none" ? OutputType::none : outputTypeForPath(outputPath);
    if (outputType != OutputType::none && outputType != OutputType::pdf)
        outputPattern = COutputPattern(outputPath);
    // The default goes through the same parser as the pages option. The open range runs from page
    // 1 to the end, whose number isn't known yet.
    pageRanges = parsePageRanges("1-");
    // The default is 8 threads, or fewer on a machine with fewer processors. The threads option
    // can go beyond 8.
    threads = uint32_t(std::min(platform::processor_count(), 8));

    // Reading stops at the first refusal. The options before it have been stored by then, so the
    // object is partly filled when the result is false.
    for (size_t i = 2; i < arguments.size(); ++i)
        if (const std::string refusal = readOption(arguments[i]); !refusal.empty()) {
            printMessage(refusal);
            printUsage(programName);
            printMessage("\n" + refusal); // The usage text has pushed the first line off a small screen.
            return false;
        }
    // This waits until the loop is done, so that the order of overprintpreview and targetspace
    // doesn't matter. A profile stays as the target, since its colorants aren't looked at here.
    if (overprintpreview && (targetSpace == TargetSpace::rgb || targetSpace == TargetSpace::gray))
        targetSpace = TargetSpace::cmyk;
    return true;
}

std::string CRenderOptions::readOption(const std::string& argument) {
    // The first equals sign splits the argument, so a value may contain more of them:
    // "targetprofile=a=b.icc" names the file "a=b.icc".
    const size_t equals = argument.find('=');
    if (equals == std::string::npos)
        return "\"" + argument + "\" is no option of the form key=value.";
    const std::string key = lowerCase(argument.substr(0, equals));
    // This keeps the case as typed, for the profile's path and for quoting the value in a refusal.
    // Comparisons use the lower-case copy.
    const std::string text = argument.substr(equals + 1);
    const std::string value = lowerCase(text);
    // Each name leads to the member that it sets, so one branch below can serve all four switches.
    const std::initializer_list<Choice<bool*>> flags = {{"alpha", &alpha},
                                                        {"bigtiff", &bigtiff},
                                                        {"overprintpreview", &overprintpreview},
                                                        {"useoutputintent", &useoutputintent}};
    bool* flag = nullptr;
    const char* expected = nullptr; // It is set when the value is refused.

    if (key == "pages") {
        // A second pages option replaces the first and doesn't add to it. Malformed ranges leave
        // by an exception, not as a refusal text.
        pageRanges = parsePageRanges(value);
    } else if (key == "res" || key == "xres" || key == "yres") {
        uint32_t resolution = 0;
        if (!readInteger(value, 1, highestResolution, resolution))
            expected = "a whole number of pixels per inch from 1 to 100000";
        // "res" passes both this test and the next one and so sets both axes, while "xres" and
        // "yres" pass one each. "res=300 xres=600" ends as 600 by 300.
        if (key != "yres")
            xres = resolution;
        if (key != "xres")
            yres = resolution;
    } else if (key == "aafactor") {
        if (!readInteger(value, 1, 4, aafactor))
            expected = "1, 2, 3 or 4";
    } else if (key == "bandheight") {
        if (!readInteger(value, 128, 2048, bandheight))
            expected = "a whole number from 128 to 2048";
    } else if (key == "threads") {
        // Zero and numbers above the processor count both become that count: on 16 processors
        // "threads=100" gives 16. Above 128 the option is refused instead of lowered.
        const auto most = uint32_t(platform::processor_count());
        if (!readInteger(value, 0, 128, threads))
            expected = "a whole number from 0 to 128";
        else if (threads == 0 || threads > most)
            threads = most;
    } else if (readChoice(key, flags, flag)) {
        if (!readChoice(value, {{"true", true}, {"false", false}}, *flag))
            expected = "true or false";
    } else if (key == "targetspace") {
        if (!readChoice<TargetSpace>(
                value, {{"rgb", TargetSpace::rgb}, {"cmyk", TargetSpace::cmyk}, {"gray", TargetSpace::gray}},
                targetSpace))
            expected = "rgb, cmyk or gray";
    } else if (key == "targetprofile") {
        // This shares targetSpace with the targetspace option, so the later of the two wins. The
        // file isn't opened here.
        targetSpace = TargetSpace::profile;
        targetProfile = text;
    } else if (key == "optionalcontentevent") {
        if (!readChoice(value,
                        {{"none", eOptionalContentNone},
                         {"view", eOptionalContentView},
                         {"print", eOptionalContentPrint},
                         {"export", eOptionalContentExport}},
                        optionalContentEvent))
            expected = "none, view, print or export";
    } else {
        return "Parameter " + key + " not recognized.";
    }
    // "res=72dpi" gives: Parameter res can't be "72dpi": it takes a whole number of pixels per
    // inch from 1 to 100000. The empty string tells parse that the option was accepted.
    return expected ? "Parameter " + key + " can't be \"" + text + "\": it takes " + expected + "." : "";
}
