// Every include of the sources against the floors that src/README.md and src/rip/README.md tell.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace {

// The order of the names is the rule itself: mayInclude compares floors with <=, so a new floor
// belongs after those it may use and before those that may use it.
enum Floor { none, platform, controller, rip, model, interfaces, bridge, transforms, documents, app };

std::string folderOf(const std::string& path, size_t start = 0) {
    const size_t slash = path.find('/', start);
    return slash == std::string::npos ? std::string() : path.substr(start, slash - start);
}

// The folder below drunvexa, or nothing.
std::string sdkFolderOf(const std::string& path) {
    // The slash belongs to the prefix, so the second search starts behind it:
    // drunvexa/psin/psinput.cpp gives psin, and drunvexa/page.h gives nothing.
    constexpr std::string_view sdk = "drunvexa/";
    return path.starts_with(sdk) ? folderOf(path, sdk.size()) : std::string();
}

Floor floorOf(const std::string& path) {
    static const std::map<std::string, Floor> floors = {{"platform", platform},
                                                        {"controller", controller},
                                                        {"rip", rip},
                                                        {"dom", model},
                                                        {"common", model},
                                                        {"drun", bridge},
                                                        {"transforms", transforms},
                                                        {"drunvexa", documents},
                                                        {"app", app}};
    const auto row = floors.find(folderOf(path));
    // This also catches paths that begin by climbing, whose first folder is "..", and files that
    // lie in no folder.
    if (row == floors.end())
        return none;
    // Headers directly in drunvexa are interfaces; the sources beside them and what lies in its
    // subfolders count as documents, three floors higher.
    return row->second == documents && sdkFolderOf(path).empty() && path.ends_with(".h") ? interfaces : row->second;
}

// The place of a file's folder among those of the engine, from the ground up. What lies beside the folders joins them.
size_t engineFloorOf(const std::string& path) {
    static constexpr std::string_view folders[] = {"kernel", "graphics", "functions",    "fonts",       "colour",
                                                   "images", "raster",   "transparency", "displaylist", "patterns",
                                                   "page",   "pdf",      "distiller",    "translator"};
    constexpr std::string_view engine = "rip/";
    // A folder that isn't listed gives the length of the list and so ranks above the listed ones.
    // With graphics at 1 and page at 10, gstate.cpp may not include page.h.
    return static_cast<size_t>(std::ranges::find(folders, folderOf(path, engine.size())) - folders);
}

bool isTest(const std::string& path) {
    return std::filesystem::path(path).filename().string().find("test") != std::string::npos;
}

bool isPrivateToAnotherFormat(const std::string& file, const std::string& header) {
    const std::string folder = sdkFolderOf(header);
    // A format in a folder such as psin or pdfin opens itself to the others through headers whose
    // names end in input.h or output.h.
    return (folder.ends_with("in") || folder.ends_with("out")) && folder != sdkFolderOf(file) &&
           !header.ends_with("input.h") && !header.ends_with("output.h");
}

bool mayInclude(const std::string& file, const std::string& header) {
    if (header.starts_with("../data/"))
        return true;
    const Floor from = floorOf(file), to = floorOf(header);
    if (from == none || to == none)
        return false;
    // rip/tables.h lies in none of the engine's folders and would rank above them, hence its
    // exception.
    if (from == rip && to == rip)
        return header == "rip/tables.h" || engineFloorOf(header) <= engineFloorOf(file);
    // The comparison at the end would let the engine use the controller, and higher floors use the
    // engine. Only the bridge may reach into the engine, which itself may leave only for the
    // platform.
    if (from == rip || to == rip)
        return from == bridge || to == platform;
    // A test may take its subject through the real chain, as any caller of the SDK would, and share other tests' tools.
    if (isTest(file) && from >= model && (to == interfaces || isTest(header)))
        return true;
    // Both lie below the app, so the comparison alone would let them through.
    if (from == app && (to == bridge || to == documents))
        return false;
    return to <= from && !isPrivateToAnotherFormat(file, header);
}

} // namespace

TEST(Layers, forbiddenIncludesAreRecognised) {
    const char* const cases[][2] = {
        {"dom/nodes/domgroup.cpp", "drunvexa/page.h"},
        {"rip/pdf/fonts.cpp", "controller/edlerror.h"},
        {"rip/graphics/gstate.cpp", "rip/page/page.h"},
        {"transforms/framework/transform.cpp", "rip/kernel/engine.h"},
        {"drunvexa/page.h", "drun/renderjob.h"},
        {"drun/pdfjob.cpp", "drunvexa/pdfdoc/targets.h"},
        {"drunvexa/psin/psinput.cpp", "drunvexa/pdfin/pdfsource.h"},
        {"app/encoder.cpp", "drun/renderjob.h"},
        {"dom/nodes/domgroup.cpp", "../drunvexa/page.h"},
    };
    for (const auto& [file, header] : cases)
        EXPECT_FALSE(mayInclude(file, header)) << file << " includes " << header;
}

TEST(Layers, everyIncludeStaysOnItsFloorOrGoesDown) {
    constexpr std::string_view directive = "#include \"";
    size_t includes = 0;
    // The path is relative, so the test has to run from the folder that holds src; elsewhere the
    // iterator throws.
    for (const auto& entry : std::filesystem::recursive_directory_iterator("src")) {
        if (entry.path().extension() != ".h" && entry.path().extension() != ".cpp")
            continue;
        const std::string file = entry.path().lexically_relative("src").string();
        std::ifstream source(entry.path());
        for (std::string line; std::getline(source, line);) {
            if (!line.starts_with(directive))
                continue;
            const size_t end = line.find('"', directive.size());
            const std::string header = line.substr(directive.size(), end - directive.size());
            EXPECT_TRUE(mayInclude(file, header)) << file << " includes " << header;
            ++includes;
        }
    }
    // A walk that meets no directive would pass as well, so the count has to show that the sources
    // were read.
    EXPECT_GT(includes, 1000u);
}
