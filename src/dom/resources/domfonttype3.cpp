/*
 * Keeps fonts whose glyphs are DOM objects rather than outlines in a font file. What makes up a
 * font lives in a shared content block, and a font object is a thin handle on it, so several
 * handles can stand for one font. A process-wide map leads from a content's identity to a weak
 * pointer, through which a living font is found again from the bare number. A caller that wants a
 * font program gets a small PostScript one that carries this identity.
 */
#include "dom/resources/domfonttype3.h"

#include "dom/domclassid.h"
#include "dom/nodes/domglyph.h"
#include "dom/domregister.h"

#include "common/libfont/glyphname.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/streams/edlstream.h"
#include "controller/text/numbertext.h"
#include "controller/streams/tempstore.h"
#include "controller/uniqueid.h"
#include "common/pdfobjects/pdfobject.h"

#include <map>
#include <memory>
#include <unordered_map>

namespace DIZ {

DOM_RECORD_BODY(IDOMType3Font::Data, Data);

namespace {

// What a font is. The font object holds it, and so does every object that find makes for the same identity.
struct Type3Content {
    // Guards the glyph list and its index, which have to change together. The identity is set once
    // and is read without the lock.
    CEDLCriticalSection lock;
    IDOMType3Font::Data data;
    CEDLVector<shared_ptr<IDOMGlyph>> glyphs;
    // These are bare pointers, valid only while the list above holds the same glyphs.
    std::unordered_map<uint16_t, IDOMGlyph*> glyphsByID; // the first of each
    uint64_t identity = dizNewUniqueID();
};
using Type3ContentPtr = std::shared_ptr<Type3Content>;

// The weak pointers let a font die while it is listed. Its content's deleter then takes the entry
// out.
struct LivingFonts {
    std::mutex lock;
    std::map<uint64_t, std::weak_ptr<Type3Content>> contents;
};
// The map is never destroyed, so a content released during static destruction still finds it and
// its mutex.
LivingFonts& livingFonts() {
    static auto* fonts = new LivingFonts; // A host may let go of its fonts when the process ends.
    return *fonts;
}

Type3ContentPtr makeContent() {
    Type3ContentPtr content(new Type3Content, [](Type3Content* content) {
        // The entry goes first, under the mutex, and the content is deleted once the mutex is
        // free. Deleting it releases glyphs, and if one of them held the last reference to another
        // Type 3 font, that font's deleter would lock the same mutex, which isn't recursive.
        LivingFonts& living = livingFonts();
        {
            std::lock_guard lock(living.lock);
            living.contents.erase(content->identity);
        }
        delete content;
    });
    std::lock_guard lock(livingFonts().lock);
    livingFonts().contents[content->identity] = content;
    return content;
}

// A glyph without a single character matches nothing, and own is read only after the call has
// succeeded.
auto byCharacter(char32_t character) {
    return [character](const IDOMGlyph& glyph) {
        char32_t own;
        return glyph.getSingleCharacter(own) && own == character;
    };
}

} // namespace

class CDOMType3Font : public IDOMType3Font {
public:
    CDOMType3Font() : m_content(makeContent()) {}
    explicit CDOMType3Font(const Type3ContentPtr& content) : m_content(content) {}

    const CClassID& getClassID() const override { return classid::CDOMType3Font; }
    // Refuses a record of another type. A second call replaces the dictionary and the factory but
    // leaves the glyphs and the identity.
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        CEDLLock lock(m_content->lock);
        m_content->data = *record;
        return true;
    }
    // Shares the glyphs, but may get others.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // The new object starts with content of its own, so the copy differs from this font in
        // identity, name and hash, although both hold the same glyph objects.
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        CEDLLock lock(m_content->lock);
        if (!copy || !copy->init(&m_content->data))
            return false;
        for (const shared_ptr<IDOMGlyph>& glyph : m_content->glyphs)
            static_cast<IDOMType3Font&>(*copy).addGlyph(glyph);
        return true;
    }
    bool hash(uint64_t& state) override {
        hashBytes("IDOMType3Font", 13, state);
        // Only the identity counts: adding a glyph leaves the hash as it is, and two fonts with
        // equal glyphs hash differently.
        hashValue(m_content->identity, state);
        return true;
    }

    eFontSourceKind getSourceKind() const override { return eFontSourceFont; }
    CEDLString getSourceName() const override { return "Type3_" + std::to_string(m_content->identity); }
    eFontType getFontType() const override { return eFontType3; }
    shared_ptr<IDOMFontSource> getFontSource() const override { throwError(errBadFont, "Font has no Font Source"); }
    void setFontSource(const shared_ptr<IDOMFontSource>&) override { throwError(errUnsupported); }
    shared_ptr<IInputStream> getStream() override;

    void addGlyph(const shared_ptr<IDOMGlyph>& glyph) override {
        if (!glyph)
            throwError(errBadArguments);
        CEDLLock lock(m_content->lock);
        m_content->glyphs.push_back(glyph);
        // The first glyph with an ID keeps it. After two glyphs with ID 5, the list and the count
        // have both, but a lookup by ID gives the first. The index reads the ID only here, so it
        // doesn't follow a later change.
        m_content->glyphsByID.try_emplace(glyph->getGlyphIndex(), glyph.get());
    }
    CEDLVector<shared_ptr<IDOMGlyph>> getGlyphs() const override {
        CEDLLock lock(m_content->lock);
        return m_content->glyphs;
    }
    uint32_t getGlyphCount() const override {
        CEDLLock lock(m_content->lock);
        return m_content->glyphs.size();
    }
    void clearGlyphs() override {
        CEDLVector<shared_ptr<IDOMGlyph>> glyphs; // go after the lock
        CEDLLock lock(m_content->lock);
        std::swap(glyphs, m_content->glyphs);
        // The index has to be emptied with the list, or lookups by ID would use pointers to
        // released glyphs.
        m_content->glyphsByID.clear();
    }
    bool hasGlyphForID(uint16_t id) const override { return bool(findByID(id)); }
    bool hasGlyphForCharacter(char32_t character) const override { return bool(find(byCharacter(character))); }
    bool hasGlyphForName(const shared_ptr<IDOMGlyphName>& name) const override {
        // This compares the name objects, while getGlyph compares their text.
        return bool(find([&](const IDOMGlyph& glyph) { return glyph.getGlyphName() == name; }));
    }
    shared_ptr<IDOMGlyph> getGlyphForID(uint16_t id) const override {
        const shared_ptr<IDOMGlyph> glyph = findByID(id);
        return glyph ? glyph : found(nullptr, "Glyph ID " + std::to_string(id));
    }
    shared_ptr<IDOMGlyph> getGlyphForCharacter(char32_t character) const override {
        return found(find(byCharacter(character)), "Unicode " + std::to_string(uint32_t(character)));
    }
    shared_ptr<IDOMGlyph> getGlyph(const CEDLString& name) const override {
        CEDLString text;
        return found(find([&](const IDOMGlyph& glyph) { return glyph.getGlyphNameText(text) && text == name; }), name);
    }

    shared_ptr<DrunVexa::IPDFDictionary> getDictionary() const override {
        CEDLLock lock(m_content->lock);
        return m_content->data.dictionary;
    }
    uint64_t getIdentity() const override { return m_content->identity; }
    Rect getBBox() const override {
        CEDLVector<double> box = getNumbers("FontBBox", 4);
        if (box.empty())
            return emptyRect;
        // The corners may come in either order: [750 0 0 -200] gives left 0, bottom -200, width
        // 750 and height 200.
        auto [left, right] = std::minmax(box[0], box[2]);
        auto [bottom, top] = std::minmax(box[1], box[3]);
        return {left, bottom, right - left, top - bottom};
    }

private:
    shared_ptr<IDOMGlyph> findByID(uint16_t id) const {
        CEDLLock lock(m_content->lock);
        const auto entry = m_content->glyphsByID.find(id);
        // The bare pointer becomes a counted one before the lock is released, so clearGlyphs can't
        // free the glyph in between.
        return entry == m_content->glyphsByID.end() ? nullptr : entry->second;
    }
    template<class F> shared_ptr<IDOMGlyph> find(F matches) const {
        CEDLLock lock(m_content->lock);
        // The search follows the order of adding, so the first match wins. The predicate runs with
        // the lock held.
        for (const shared_ptr<IDOMGlyph>& glyph : m_content->glyphs)
            if (matches(*glyph))
                return glyph;
        return nullptr;
    }
    static shared_ptr<IDOMGlyph> found(const shared_ptr<IDOMGlyph>& glyph, const CEDLString& what) {
        if (!glyph)
            throwError(errType3GlyphNotFound, what);
        return glyph;
    }
    // Empty when the dictionary has no such array.
    CEDLVector<double> getNumbers(const char* key, uint32_t count) const {
        CEDLVector<double> numbers;
        shared_ptr<DrunVexa::IPDFDictionary> dictionary = getDictionary();
        auto array = dynamicCast<DrunVexa::IPDFArray>(dictionary ? dictionary->get(key) : nullptr);
        // An array of another length, or one that can't be read as numbers, counts as missing.
        // Callers get exactly count numbers or none.
        if (!array || !array->getNumbers(numbers) || numbers.size() != count)
            numbers.clear();
        return numbers;
    }

    Type3ContentPtr m_content;
};

// A PostScript program that leaves the font's dictionary. Its glyphs are drawn by the page model.
shared_ptr<IInputStream> CDOMType3Font::getStream() {
    // An empty list is replaced by the fallback, so the text ends in a number's space, which
    // becomes the bracket. The fallback matrix gives [0.001 0 0 0.001 0 0].
    auto write = [](CEDLVector<double> numbers, std::initializer_list<double> otherwise) {
        if (numbers.empty())
            numbers = otherwise;
        CEDLString text = "[";
        for (double number : numbers) {
            char part[40];
            dizSnprintf(part, sizeof part, "%.9g ", number);
            text += part;
        }
        text.back() = ']';
        return text;
    };
    CEDLString matrix = write(getNumbers("FontMatrix", 6), {0.001, 0, 0, 0.001, 0, 0});
    // InternalFont holds the identity as a string, the number that IDOMType3Font::find takes. The
    // program doesn't define dombuildglyph, so the interpreter that runs it has to know that name.
    // The eight entries fit the dictionary's room for 12.
    CEDLString program =
        "12 dict begin /FontType 3 def /FontName /" + getSourceName() + " def /FontMatrix " + matrix +
        " def /OrigFontMatrix " + matrix + " def\n/FontBBox " + write(getNumbers("FontBBox", 4), {0, 0, 0, 0}) +
        " def /Encoding [256 {/.notdef} repeat] def /InternalFont (" + std::to_string(m_content->identity) +
        ") def\n/BuildGlyph {dombuildglyph} def currentdict end\n";
    return IInputStream::createFromMemory(m_content->data.factory, program.data(), int64_t(program.size()), true,
                                          false);
}

shared_ptr<IDOMType3Font> IDOMType3Font::find(uint64_t identity) {
    Type3ContentPtr content;
    {
        std::lock_guard lock(livingFonts().lock);
        auto known = livingFonts().contents.find(identity);
        // A font whose last holder is just letting go may still be listed, but its weak pointer
        // then gives null.
        if (known != livingFonts().contents.end())
            content = known->second.lock();
    }
    // Each call makes a new handle. It shares the content, so a glyph added through one handle
    // shows in the others.
    return content ? new CRCObjectSingle<CDOMType3Font>(content) : nullptr;
}

CDOMClasses fontType3Classes() {
    static constexpr CClassRow rows[] = {{classid::CDOMType3Font, createClass<CDOMType3Font>}};
    return rows;
}

} // namespace DIZ
