// Processing settings in a ticket, from a string such as "flate_c;res_g=150;autorotatepages=yes".
#include "dom/jobs/domjobtk.h"

#include "controller/text/textencoding.h"
#include "dom/documents/dommetadata.h"

#include <algorithm>
#include <span>
#include <vector>

namespace DIZ {

namespace {

// The kind of image that a setting is for.
constexpr struct {
    // The suffix has to match the whole rest of the text: "res_g" leaves "_g" after "res" and is
    // Gray, while "resolution" leaves "olution" and matches no class.
    std::string_view suffix;
    const char* name;
} imageClasses[] = {{"", ""}, {"_g", "Gray"}, {"_c", "Color"}, {"_s", "Synthetic"}, {"_m", "Mono"}};

struct CKeyword {
    std::string_view word;
    const char* setting;
    const char* option = nullptr; // This is the chosen option of a feature. Null stands for the word itself.
};

constexpr CKeyword imageParameters[] = {
    {"res", "ImageDownsampleRes"}, {"downsamplethresh", "ImageDownsampleThresh"}, {"jpegquality", "JPEGQuality"}};

constexpr CKeyword imageFeatures[] = {
    {"rle", "ImageCompression"},          {"dct", "ImageCompression"},        {"lzw", "ImageCompression"},
    {"flate", "ImageCompression"},        {"ccitt", "ImageCompression"},      {"average", "ImageDownsampleMode"},
    {"subsample", "ImageDownsampleMode"}, {"bicubic", "ImageDownsampleMode"}, {"predictor", "Predictor", "ON"},
};

// Finds a keyword, with or without the suffix of an image class, and gives the full name of its setting. Returns null
// if the text is none.
const CKeyword* findKeyword(std::span<const CKeyword> keywords, std::string_view text, CEDLString& setting) {
    // The setting is written only on a match. applyKeyed() relies on this, since it passes in a
    // copy of the key that must stay unchanged if nothing is found. "res_g" gives
    // "ImageDownsampleRes" + "Gray", and a plain "res" matches the empty suffix and gives
    // "ImageDownsampleRes".
    for (const CKeyword& keyword : keywords) {
        for (const auto& imageClass : imageClasses) {
            if (text.starts_with(keyword.word) && text.substr(keyword.word.size()) == imageClass.suffix) {
                setting = CEDLString(keyword.setting) + imageClass.name;
                return &keyword;
            }
        }
    }
    return nullptr;
}

// The value is taken as a copy because it is lowered in place. Just the letters A to Z are
// changed, so the locale has no influence. Other words, and an empty value, read as false.
bool readsAsTrue(CEDLString value) {
    std::ranges::transform(value, value.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; });
    return value == "yes" || value == "on" || value == "true" || value == "1";
}

// A backslash takes the next character as it is.
std::vector<CEDLString> splitEntries(std::string_view options) {
    // One entry is open from the start, so back() is valid before the first separator.
    std::vector<CEDLString> entries(1);
    for (size_t i = 0; i < options.size(); ++i) {
        // The text "a\;b;c" gives the entries "a;b" and "c". A backslash at the very end, or
        // before a null character, adds nothing.
        if (options[i] == ';')
            entries.emplace_back();
        else if (options[i] != '\\')
            entries.back() += options[i];
        else if (++i < options.size() && options[i] != '\0')
            entries.back() += options[i];
    }
    // A closing semicolon leaves an empty last entry, and so does an empty string: "a;" gives one
    // entry and "" gives none.
    if (entries.back().empty())
        entries.pop_back();
    return entries;
}

class COptionWriter {
public:
    COptionWriter(IDOMJobTkContent& content, const shared_ptr<IEDLNamespace>& ns) : m_content(content), m_ns(ns) {}

    void applyKeyed(const CEDLString& key, const CEDLString& value) {
        // This stays the key itself unless findKeyword() replaces it with the name of an image
        // parameter. Those names are tried before the ticket is asked for a feature, so
        // "res_g=150" sets the parameter ImageDownsampleResGray to the text "150" even if a
        // feature "res_g" exists.
        CEDLString parameter = key;
        if (key == "autorotatepages")
            select(key, readsAsTrue(value) ? "ON" : "OFF");
        else if (!findKeyword(imageParameters, key, parameter) &&
                 m_content.findChild(IDOMJobTkNode::eKindFeature, qualify(key)))
            select(key, value);
        else
            m_content.setParameterInit(m_ns, parameter, PValue(dizUtf8ToWideString(value)));
    }

    // The order of the cases matters, because the last one takes whatever is left as a feature to
    // switch on. "flate_c" selects "flate" in ImageCompressionColor, and "predictor" selects "ON"
    // in Predictor.
    void applyBare(const CEDLString& entry) {
        constexpr std::string_view level = "level";
        CEDLString feature;
        // Exactly one character may follow the word: "level5" selects "5" in Level, but "level12"
        // falls through and becomes a feature of that name.
        if (entry.size() == level.size() + 1 && entry.starts_with(level))
            select("Level", entry.substr(level.size()));
        else if (entry == "nomask" || entry == "usebmask")
            select("MaskedImages", entry);
        else if (const CKeyword* keyword = findKeyword(imageFeatures, entry, feature))
            select(feature, keyword->option ? CEDLString(keyword->option) : CEDLString(keyword->word));
        else
            select(entry, "ON");
    }

private:
    QName qualify(const CEDLString& name) const { return {m_ns, dizUtf8ToWideString(name)}; }
    void select(const CEDLString& feature, const CEDLString& option) {
        m_content.selectFeatureOption(m_ns, feature, qualify(option));
    }

    IDOMJobTkContent& m_content;
    const shared_ptr<IEDLNamespace> m_ns;
};

} // namespace

bool IDOMJobTkContent::applyOptionString(const CEDLString& options) {
    // The namespace has to exist before the first entry is written, because the names made by the
    // writer refer to it. On failure nothing has been set.
    shared_ptr<IEDLNamespace> ns = findNamespaceByUri(pipelineNamespace);
    if (!ns)
        ns = declareNamespace("diz-pipeline", pipelineNamespace);
    if (!ns)
        return false;
    COptionWriter writer(*this, ns);
    for (const CEDLString& entry : splitEntries(options)) {
        // The first sign splits the entry, so "a=b=c" has the key "a" and the value "b=c".
        if (const size_t sign = entry.find('='); sign != entry.npos)
            writer.applyKeyed(entry.substr(0, sign), entry.substr(sign + 1));
        else
            writer.applyBare(entry);
    }
    return true;
}

} // namespace DIZ
