// Fonts for Chinese, Japanese and Korean text in form fields. They name fonts of the reader's system and embed nothing.
#include "drunvexa/pdfdocumentstorage.h"

#include "drunvexa/pdfdoc/filespecreader.h"

#include "common/support/unicodetext.h"
#include "controller/attempt.h"
#include "controller/text/textencoding.h"

#include <array>
#include <span>

using namespace DrunVexa;

namespace DIZ {

namespace {

// Widths are in thousandths of an em. CIDs outside all runs are one em wide.
struct CJKWidthRun {
    // Both ends belong to the run, so {1, 95} covers 95 CIDs and {699, 699} covers one.
    int32_t first, last;
    // Half an em. gb1Widths and cns1Widths rely on this default, as their rows give only the two
    // ends.
    float width = 500;
};

#include "drunvexa/pdfmeta/cjkwidths.inc"

// The rows ascend and don't overlap. createWidthArray depends on that order when it decides
// whether a single CID carries on the list before it.
constexpr CJKWidthRun gb1Widths[] = {
    {1, 95},        {668, 694},     {696, 697},     {699, 699},     {814, 934},
    {936, 937},     {939, 939},     {7712, 7712},   {7716, 7716},   {22127, 22222},
    {22226, 22346}, {22348, 22349}, {22351, 22352}, {22356, 22356}, {29062, 29062},
};
constexpr CJKWidthRun cns1Widths[] = {
    {1, 97},        {115, 115},     {178, 178},     {210, 212},     {260, 260},     {262, 263},     {280, 280},
    {13648, 13742}, {14049, 14049}, {17408, 17504}, {17506, 17600}, {18786, 18786}, {18788, 18788}, {18790, 18790},
    {18792, 18792}, {18794, 18794}, {18796, 18796}, {18801, 18801}, {18803, 18803}, {18805, 18805}, {18808, 18808},
    {18810, 18810}, {18812, 18812}, {18814, 18814}, {18816, 18816}, {18818, 18818}, {18820, 18820}, {18822, 18822},
    {18827, 18827}, {18832, 18832}, {18839, 18840},
};

// What sets one fallback font apart from the others. The ordering is used twice: it is written
// into the new font's CIDSystemInfo, and takesUTF16For compares it with the fonts already there.
// The encoding has to be a CMap for that same ordering, since the CIDs it yields are looked up in
// that collection and in the widths.
struct CJKFallbackFontInfo {
    const char *resourceKey, *baseFont, *ordering;
    int32_t supplement;
    const char* encoding;
    // In thousandths of an em, like the widths. The bottom and top are written a second time as
    // the descriptor's Descent and Ascent.
    std::array<double, 4> box; // left, bottom, right, top
    std::span<const CJKWidthRun> widths;
};

// There is a row for each CJKLanguage.
constexpr CJKFallbackFontInfo fallbackFonts[] = {
    {"EAF-MSGothic", "MS-Gothic", "Japan1", 4, "UniJIS-UTF16-H", {-121.094, -136.719, 996.094, 859.375}, japan1Widths},
    {"EAF-SimHei", "SimHei", "GB1", 4, "UniGB-UTF16-H", {-11.7188, -156.25, 996.094, 859.375}, gb1Widths},
    {"EAF-MingLiU", "MingLiU", "CNS1", 0, "UniCNS-UTF16-H", {0, -198.242, 999.023, 800.781}, cns1Widths},
    {"EAF-Batang", "Batang", "Korea1", 2, "UniKS-UTF16-H", {0, -154.297, 1000, 861.328}, korea1Widths},
};

// Neighbouring single CIDs share one list of widths.
shared_ptr<IPDFArray> createWidthArray(std::span<const CJKWidthRun> runs) {
    // A longer row of neighbours is split: the 21st width starts a new list, headed by its own
    // CID.
    constexpr uint32_t longestList = 20;
    const shared_ptr<IPDFArray> array = IPDFArray::create(0);
    shared_ptr<IPDFArray> list;
    int32_t nextInList = 0;
    for (const CJKWidthRun& run : runs) {
        // Rounds to the nearest whole number, halves upwards, so 332.5 is written as 333.
        const shared_ptr<IPDFObject> width = IPDFInteger::create(int32_t(std::floor(run.width + 0.5F)));
        // A run of several CIDs takes the form "first last width", as in "1 95 500". It leaves the
        // open list alone: with ascending runs, the next single CID lies beyond the range and
        // can't equal nextInList.
        if (run.first != run.last) {
            array->append(IPDFInteger::create(run.first));
            array->append(IPDFInteger::create(run.last));
            array->append(width);
            continue;
        }
        // A single CID takes the form "first [widths]". After 97 the next in the list would be 98,
        // so 107 opens a new one: "97 [500] 107 [500]". The test for a null list matters for CID
        // 0, which equals the starting value of nextInList.
        if (!list || run.first != nextInList || list->getLength() == longestList) {
            // The list joins the array while still empty and is filled through the shared pointer
            // afterwards.
            list = IPDFArray::create(0);
            array->append(IPDFInteger::create(run.first));
            array->append(list);
        }
        list->append(width);
        nextInList = run.first + 1;
    }
    return array;
}

// Builds from the inside out, because a holder can name a numbered object only after addObject has
// given it a number: first the descriptor, then the descendant font, then the composite font. Each
// call thus uses up three object numbers. The entry in the fonts dictionary comes last, so when
// addObject throws for want of a number, that dictionary is still unchanged.
void createAndInsertFontDictionaryForFontInfo(IEDLClassFactory* factory, IPDFDictionary& fonts,
                                              CPDFDocumentStorage& storage, const CJKFallbackFontInfo& info) {
    const auto name = [&](const char* text) { return IPDFName::create(factory, text); };
    const auto dictionary = [&](std::initializer_list<std::pair<const char*, shared_ptr<IPDFObject>>> entries) {
        const shared_ptr<IPDFDictionary> result = IPDFDictionary::create(factory);
        for (const auto& [key, value] : entries)
            result->put(key, value);
        return result;
    };
    const auto& [left, bottom, right, top] = info.box;
    // The em is written as DW, the width of the CIDs that the W array leaves out.
    constexpr int32_t symbolicFlag = 4, stemWidth = 115, em = 1000;
    const shared_ptr<IPDFReference> descriptor = storage.addObject(dictionary({
        {"Type", name("FontDescriptor")},
        {"FontName", name(info.baseFont)},
        {"Flags", IPDFInteger::create(symbolicFlag)},
        {"FontBBox", IPDFArray::create({IPDFReal::create(left), IPDFReal::create(bottom), IPDFReal::create(right),
                                        IPDFReal::create(top)})},
        {"ItalicAngle", IPDFInteger::create(0)},
        {"Ascent", IPDFReal::create(top)},
        {"Descent", IPDFReal::create(bottom)},
        {"StemV", IPDFInteger::create(stemWidth)},
    }));
    // This dictionary stays a direct object inside the descendant font and takes no number.
    const shared_ptr<IPDFDictionary> collection = dictionary({
        {"Registry", IPDFString::create("Adobe")},
        {"Ordering", IPDFString::create(info.ordering)},
        {"Supplement", IPDFInteger::create(info.supplement)},
    });
    // A composite font has exactly one descendant. takesUTF16For turns down an array of any other
    // length.
    const shared_ptr<IPDFArray> descendants = IPDFArray::create(0);
    descendants->append(storage.addObject(dictionary({
        {"BaseFont", name(info.baseFont)},
        {"DW", IPDFInteger::create(em)},
        {"Type", name("Font")},
        {"Subtype", name("CIDFontType0")},
        {"CIDSystemInfo", collection},
        {"W", createWidthArray(info.widths)},
        {"FontDescriptor", descriptor},
    })));
    // With this encoding and this ordering the font meets the conditions of takesUTF16For, so a
    // later call for the same language finds it and adds no second one.
    fonts.put(info.resourceKey, storage.addObject(dictionary({
                                    {"BaseFont", name(info.baseFont)},
                                    {"Encoding", name(info.encoding)},
                                    {"Type", name("Font")},
                                    {"Subtype", name("Type0")},
                                    {"DescendantFonts", descendants},
                                })));
}

// Returns the entries that lead to a dictionary, whether direct or by reference. One that leads
// elsewhere is logged and left out, so a damaged font doesn't stop the rest.
std::vector<shared_ptr<IPDFDictionary>> listFonts(const CPDFDocumentStorage& storage, const IPDFDictionary& fonts) {
    std::vector<shared_ptr<IPDFDictionary>> list;
    for (uint32_t i = 0; i < fonts.getLength(); ++i) {
        if (!fonts.getKeyAt(i))
            continue;
        if (const auto font = dynamicCast<IPDFDictionary>(storage.resolve(fonts.getValueAt(i))))
            list.push_back(font);
        else
            dizDebugMessage("DIZ::CDrunInstance::prepareForFormFonts", "Font dictionary for form unreachable?");
    }
    return list;
}

// Tells whether text in UTF-16 can be shown with this font for the given ordering. Both the
// encoding and the descendant's collection must fit: a font with Identity-H is turned down even if
// its ordering is Japan1. A missing or mistyped entry counts as no.
bool takesUTF16For(const CPDFDocumentStorage& storage, const IPDFDictionary& font, std::string_view ordering) {
    const auto descendants = storage.get<IPDFArray>(font, "DescendantFonts");
    const auto encoding = storage.get<IPDFName>(font, "Encoding");
    if (!descendants || descendants->getLength() != 1 || !encoding || !encoding->getValue().ends_with("-UTF16-H"))
        return false;
    const auto descendant = dynamicCast<IPDFDictionary>(storage.resolve(descendants->get(0)));
    const auto collection = descendant ? storage.get<IPDFDictionary>(*descendant, "CIDSystemInfo") : nullptr;
    const auto its = collection ? storage.get<IPDFString>(*collection, "Ordering") : nullptr;
    return its && its->getValue() == ordering;
}

// Walks the tree of fields with a stack of its own instead of recursion, so deep nesting can't
// exhaust the call stack. The set of seen dictionaries ends loops, such as a field that lists
// itself among its Kids.
std::set<int32_t> scanFormFieldsForUsedScripts(const CPDFDocumentStorage& storage, const IPDFDictionary& form) {
    std::set<int32_t> used;
    std::set<const IPDFDictionary*> seen;
    // Without Fields this entry is null, as is the one pushed below for a field without Kids. The
    // inner loop's condition passes over both.
    std::vector<shared_ptr<IPDFArray>> waiting{storage.get<IPDFArray>(form, "Fields")};
    while (!waiting.empty()) {
        // Taken out before the loop, which pushes to the same vector and may move its elements.
        const shared_ptr<IPDFArray> fields = std::move(waiting.back());
        waiting.pop_back();
        for (uint32_t i = 0; fields && i < fields->getLength(); ++i) {
            const auto field = dynamicCast<IPDFDictionary>(storage.resolve(fields->get(i)));
            if (!field || !seen.insert(field.get()).second)
                continue;
            CEDLU32String text;
            CEDLVector<int32_t> scripts;
            // A value that can't be read is only logged. The field's Kids are still visited.
            if (dizUtf8ToUtf32(readText(storage.get(*field, "V")), text) &&
                determineScriptsForCodepoints(text, scripts))
                used.insert(scripts.begin(), scripts.end());
            else
                dizDebugMessage("DIZ::CDrunInstance::scanFormFieldsForUsedScripts",
                                "Could not determine the scripts for the field V string!");
            waiting.push_back(storage.get<IPDFArray>(*field, "Kids"));
        }
    }
    return used;
}

// The main language first. Han characters alone don't tell a language.
std::vector<CJKLanguage> chooseLanguages(const std::set<int32_t>& scripts, CJKLanguage preferred) {
    std::vector<CJKLanguage> languages;
    // With CNS1 preferred, Hangul and kana together give CNS1, Korea1, Japan1. Simplified Han
    // alone gives GB1, without the preferred language.
    if (scripts.contains(scriptHangul))
        languages.push_back(eCJKKorea1);
    if (scripts.contains(scriptHiragana) || scripts.contains(scriptKatakana) ||
        scripts.contains(scriptKatakanaOrHiragana))
        languages.push_back(eCJKJapan1);
    if (scripts.contains(scriptSimplifiedHan))
        languages.push_back(eCJKGB1);
    // The preferred language leads when several compete or when Han is the only clue. It may then
    // occur twice, as Korea1 does if it is preferred and the text has Hangul and kana. The second
    // time, its font is found in place.
    if (languages.size() > 1 || (languages.empty() && scripts.contains(scriptHan)))
        languages.insert(languages.begin(), preferred);
    return languages;
}

} // namespace

// Returns true if a fitting font was there or has been added, and false for a null argument, a bad
// language or a failed creation. It doesn't mark the holder of the fonts dictionary as changed;
// prepareForFormFonts does that.
bool ensureFontForLanguageIsPresentInFontsDictionary(IEDLClassFactory* factory, const shared_ptr<IPDFDictionary>& fonts,
                                                     const shared_ptr<CPDFDocumentStorage>& storage,
                                                     CJKLanguage language) {
    if (!factory || !fonts || !storage)
        return false;
    if (language < eCJKJapan1 || language > eCJKKorea1) {
        dizDebugMessage("DIZ::ensureFontForLanguageIsPresentInFontsDictionary", "Bad language!");
        return false;
    }
    // The language is the index of the row, so the rows must keep the order of the enum. The range
    // check above guards this access.
    const CJKFallbackFontInfo& info = fallbackFonts[language];
    for (const shared_ptr<IPDFDictionary>& font : listFonts(*storage, *fonts)) {
        if (takesUTF16For(*storage, *font, info.ordering))
            return true;
    }
    // addObject throws when the numbers run out, while this function reports failure by its
    // result.
    return attempt([&] { createAndInsertFontDictionaryForFontInfo(factory, *fonts, *storage, info); });
}

// Gives an empty result if the document has no form or the form has no Font resources; it creates
// neither. Otherwise the fonts are added before the dictionary is looked through for composite
// ones, so new fonts count as well.
CFormFonts prepareForFormFonts(const shared_ptr<CPDFDocumentStorage>& storage, CJKLanguage preferred) {
    if (!storage)
        throwError(errUndefined);
    const auto form = storage->get<IPDFDictionary>(*storage->getCatalog(), "AcroForm");
    const auto resources = form ? storage->get<IPDFDictionary>(*form, "DR") : nullptr;
    const auto fonts = resources ? storage->get<IPDFDictionary>(*resources, "Font") : nullptr;
    if (!fonts)
        return {};

    CFormFonts result;
    const std::vector<CJKLanguage> languages =
        chooseLanguages(scanFormFieldsForUsedScripts(*storage, *form), preferred);
    for (const CJKLanguage language : languages) {
        if (!ensureFontForLanguageIsPresentInFontsDictionary(storage->getFactory(), fonts, storage, language))
            throwError(errUndefined);
    }
    if (!languages.empty()) {
        // The first language is the main one, so its ordering is the one reported.
        result.cidOrdering = fallbackFonts[languages.front()].ordering;
        // What has changed is the nearest numbered object that holds the fonts.
        const shared_ptr<IPDFObject> holders[] = {resources->get("Font"), form->get("DR"),
                                                  storage->getCatalog()->get("AcroForm")};
        // Searches from the inside outwards. If Font is direct and DR is 3 0 R, object 3 is
        // marked. No entry here is null, since the fonts were reached through all three. If none
        // is a reference, the fonts lie directly in the catalogue.
        const auto holder =
            std::ranges::find(holders, ePDFReference, [](const auto& entry) { return entry->getType(); });
        if (holder != std::end(holders))
            storage->markChanged(*holder);
        else
            storage->markCatalogChanged();
    }
    // Runs even when no language was chosen, as the form may have brought composite fonts of its
    // own.
    for (const shared_ptr<IPDFDictionary>& font : listFonts(*storage, *fonts))
        result.hasCompositeFont = result.hasCompositeFont || font->get("DescendantFonts");
    return result;
}

} // namespace DIZ
