/*
 * Rewrites the parts of a page's content that the later standards restrict: XMP packets on marked
 * content, forms and images, alternate images, and names of Type 3 glyphs. Each factory at the end
 * returns one set of rules, whose overrides a custom transform calls while it walks the content.
 * The packets share one path: withCleanXmp finds the packet in a dictionary, has writeCleanXmp
 * rewrite it, and returns a copy that the caller puts in place of the old dictionary. A null from
 * it means that there is nothing to replace. Only the glyph rules carry results over from one call
 * to the next.
 */
#include "drunvexa/pdfout/standardscontent.h"

#include "drunvexa/pdfout/standardscommon.h"

#include "drunvexa/pdfdoc/objectstoredict.h"

#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphname.h"
#include "common/libfont/glyphnames.h"
#include "controller/text/textencoding.h"
#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/xmp/xmp.h"

#include <algorithm>
#include <map>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Returns a reference as it is if no store holds its object.
shared_ptr<IPDFObject> resolveInAny(const CContentStores& stores, const shared_ptr<IPDFObject>& object) {
    // The page's stores are asked in their order and the document's store last, so the first one
    // that holds the object decides.
    for (const shared_ptr<IPDFObjectStore>& store : stores.page) {
        if (const shared_ptr<IPDFObject> found = resolveIn(*store, object))
            return found;
    }
    const shared_ptr<IPDFObject> found = stores.document ? resolveIn(*stores.document, object) : nullptr;
    // An unresolved reference comes back as it is, not as null. So withCleanXmp can tell a packet
    // that can't be found from a dictionary without one.
    return found ? found : object;
}

// Returns a copy of the dictionary with its packet written anew, or null if it has no packet.
shared_ptr<IPDFObject> withCleanXmp(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                    const shared_ptr<IPDFObject>& holder, const CContentStores& stores = {}) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(holder);
    const shared_ptr<IPDFObject> entry = dictionary ? resolveInAny(stores, dictionary->get("Metadata")) : nullptr;
    if (!entry)
        return nullptr;
    // The clone keeps the given dictionary unchanged, as others may still hold it.
    const shared_ptr<IPDFDictionary> copy = asDictionary(dictionary->clone());
    // The entry goes first and comes back only if it is a stream. Anything else, such as a
    // reference that no store could resolve, is dropped, and the copy then has no Metadata at all.
    copy->remove("Metadata");
    if (const auto packet = dynamicCast<IPDFStream>(entry))
        copy->put("Metadata", writeCleanXmp(root, options, packet));
    return copy;
}

// Cleans the property dictionaries of marked content and the source dictionaries of forms. Only
// the former are looked up in the stores. For forms the stores are empty, so their packet counts
// only if the dictionary holds the stream itself.
class CPdfStandardMarkedContentXmpImplementation : public ICustomTransform::IImplementation {
public:
    CPdfStandardMarkedContentXmpImplementation(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                               const CContentStores& stores)
        : m_root(root), m_options(options), m_stores(stores) {}

    Node transformGroup(IImplementation* generic, Ref<IDOMGroup> group, bool& changed, bool descend,
                        const State& state) override {
        const shared_ptr<IMarkedContentDetails> marks = group->getMarkedContentDetails();
        if (const auto properties =
                marks ? withCleanXmp(m_root, m_options, marks->getProperties(), m_stores) : nullptr) {
            // The details are replaced as a whole, because the properties are given to them when
            // they are created.
            group->setMarkedContentDetails(withProperties(marks, properties));
            changed = true;
        }
        // The generic step follows in either case, since groups and forms nested in this one may
        // have packets of their own.
        return generic->transformGroup(nullptr, group, changed, descend, state);
    }
    Node transformForm(IImplementation* generic, Ref<IDOMForm> form, bool& changed, bool descend,
                       const State& state) override {
        if (const auto dictionary = withCleanXmp(m_root, m_options, form->getSourceObject())) {
            form->setSourceObject(dictionary);
            changed = true;
        }
        return generic->transformForm(nullptr, form, changed, descend, state);
    }
    // Images are returned untouched here. Their packets are cleaned by the alternate image rules,
    // which work on the brush.
    shared_ptr<IDOMImage> transformImage(IImplementation*, Ref<IDOMImage> image, const State&) override {
        return image;
    }

private:
    shared_ptr<IMarkedContentDetails> withProperties(const shared_ptr<IMarkedContentDetails>& marks,
                                                     const shared_ptr<IPDFObject>& properties) const {
        // Details that tie the content to a structure element must be rebuilt as the same kind.
        // The plain kind has no element reference, so the content would lose its tag.
        if (const auto tagged = dynamicCast<IMarkedContentStructureDetails>(marks))
            return IMarkedContentStructureDetails::create(m_root.get(), marks->getTag(), properties, marks->isPoint(),
                                                          tagged->getElementReference());
        return IMarkedContentDetails::create(m_root.get(), marks->getTag(), properties, marks->isPoint());
    }

    const shared_ptr<IDrunVexa> m_root;
    const CPDFOutputOptions& m_options;
    const CContentStores& m_stores;
};

// Replaces an image brush by the alternate to be kept, then cleans the packet of the result. The
// options are held by reference and must outlive these rules.
class CPdfStandardAlternateImageTransformImplementation : public ICustomTransform::IImplementation {
public:
    CPdfStandardAlternateImageTransformImplementation(const shared_ptr<IDrunVexa>& root,
                                                      const CPDFOutputOptions& options,
                                                      const shared_ptr<ITransform>& chooser)
        : m_root(root), m_options(options), m_chooser(chooser) {}

    Brush transformImageBrush(IImplementation*, Ref<IDOMImageBrush> brush, const State&) override {
        // The choice comes before the cleaning, so that the packet of the image that stays is
        // cleaned, and not that of one that is dropped. A chosen brush that isn't an image brush
        // is returned as it is.
        const Brush chosen = chooseImage(brush);
        const auto image = dynamicCast<IDOMImageBrush>(chosen);
        const auto dictionary = image ? withCleanXmp(m_root, m_options, image->getPDFImageDictionary()) : nullptr;
        if (!dictionary)
            return chosen;
        // The new dictionary goes into a clone, so the brush that was passed in keeps its old one.
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*image, m_root.get());
        copy->setPDFImageDictionary(dictionary);
        return copy;
    }

private:
    Brush chooseImage(Ref<IDOMImageBrush> brush) const {
        const IDOMImageBrush::Alternates alternates = brush->getAlternateImages();
        if (alternates.empty())
            return brush;
        // The bits are tested before any choice, with or without a chooser. With 1 or 3, any
        // alternate throws here. With 2, only an alternate that is the default for printing
        // throws, below. With 0, nothing throws and the choice goes on.
        if (m_options.alternateImageErrorHandling & eAlternateRuleAny)
            throwIncompatible(m_options.version, "Alternate images encountered");
        const auto forPrinting = std::find_if(alternates.begin(), alternates.end(),
                                              [](const auto& alternate) { return alternate->isDefaultForPrinting(); });
        if (forPrinting != alternates.end() && m_options.alternateImageErrorHandling & eAlternateRuleForPrinting)
            throwIncompatible(m_options.version, "Alternate image with DefaultForPrinting found");
        if (m_chooser)
            return m_chooser->transformBrush(brush);
        // Without a chooser and without an alternate for printing, the main image stays.
        if (forPrinting == alternates.end())
            return brush;
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*(*forPrinting)->getBrush(), m_root.get());
        // The alternate takes over the placement and opacity of the brush it replaces. With its
        // own values it could appear elsewhere or at another size.
        copy->setViewport(brush->getViewport());
        copy->setTransform(brush->getTransform());
        copy->setOpacity(brush->getOpacity());
        return copy;
    }

    const shared_ptr<IDrunVexa> m_root;
    const CPDFOutputOptions& m_options;
    const shared_ptr<ITransform> m_chooser;
};

// Gives Type 3 fonts readable glyph names and remembers the outcome for each font, so that all
// uses of a font get the same replacement. Other fonts pass through.
class CPdfStandardType3GlyphNameTransformImplementation : public ICustomTransform::IImplementation {
public:
    explicit CPdfStandardType3GlyphNameTransformImplementation(IEDLClassFactory* factory) : m_factory(factory) {}

    Font transformFont(IImplementation*, Ref<IDOMFont> font, uint32_t&, const State&) override {
        const auto drawn = dynamicCast<IDOMType3Font>(font);
        if (!drawn)
            return font;
        // A font that is read from a file gains glyphs from page to page.
        const auto [place, isNew] = m_renamed.try_emplace({drawn->getIdentity(), drawn->getGlyphCount()});
        // A new entry starts as null and stays so if the names are readable. A font with 10 glyphs
        // is examined once; if it comes back with 12, the key differs and it is examined again.
        if (isNew && hasUnreadableName(*drawn))
            place->second = rename(*drawn);
        return place->second ? place->second : font;
    }

private:
    static bool isUTF8(const CEDLString& name) {
        CEDLWString text;
        return dizUtf8ToWide(name, text);
    }

    // A glyph without a name doesn't count as unreadable.
    static bool hasUnreadableName(const IDOMType3Font& font) {
        const CEDLVector<shared_ptr<IDOMGlyph>> glyphs = font.getGlyphs();
        return std::any_of(glyphs.begin(), glyphs.end(), [](const shared_ptr<IDOMGlyph>& glyph) {
            CEDLString name;
            return glyph->getGlyphNameText(name) && !isUTF8(name);
        });
    }

    Font rename(IDOMType3Font& font) const {
        const shared_ptr<IDOMType3Font> copy = cloneObject(font, m_factory);
        // The clone keeps the font's other properties, but its glyphs must go before the renamed
        // ones are added, or each would be there twice.
        copy->clearGlyphs();
        for (const shared_ptr<IDOMGlyph>& glyph : font.getGlyphs()) {
            IDOMGlyph::Data data = glyph->getData();
            CEDLString name;
            uint32_t character = 0;
            // A glyph with index 5 whose name is unreadable or yields no character is named from
            // "g5". One named "A" keeps its name, and one without a name stays without.
            if (glyph->getGlyphNameText(name) &&
                (!isUTF8(name) || !getUnicodeForGlyphName(name, character, true, false, true, true)))
                data.glyphName = IFontLibrary::create(m_factory)->getGlyphName("g" + std::to_string(data.glyphIndex));
            const shared_ptr<IDOMGlyph> renamed = IDOMGlyph::create(m_factory, data);
            // A glyph made from the data alone has no drawing, so the children are cloned into it
            // one by one.
            for (IDOMNode* child = glyph->firstChild(); child; child = child->nextSibling())
                child->cloneTreeInto(m_factory, renamed);
            copy->addGlyph(renamed);
        }
        return copy;
    }

    // A plain pointer: the factory must outlive these rules.
    IEDLClassFactory* const m_factory;
    std::map<std::pair<uint64_t, uint32_t>, Font> m_renamed; // null: the font stays as it is
};

} // namespace

shared_ptr<IPDFStream> writeCleanXmp(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                     const shared_ptr<IPDFStream>& packet) {
    const shared_ptr<IXmp> xmp = IXmp::create(root, packet->getInputStream(), options.version, options.validateXMP);
    // Only PDF/A loses the history and the trapped entry; for PDF/X both stay in the packet.
    if (pdfAPart(options.version)) {
        xmp->removeHistory();
        xmp->removeTrapped();
    }
    // The stream is built from nothing but the new packet, so no other entry of the old stream's
    // dictionary is carried over.
    const shared_ptr<IPDFStream> stream = IPDFStream::create(root.get(), xmp->serialize(0));
    stream->put("Type", IPDFName::create(root.get(), "Metadata"));
    stream->put("Subtype", IPDFName::create(root.get(), "XML"));
    return stream;
}

CContentRules createMarkedContentXmpRules(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                          const CContentStores& stores) {
    return std::make_shared<CPdfStandardMarkedContentXmpImplementation>(root, options, stores);
}

CContentRules createAlternateImageRules(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                        const shared_ptr<ITransform>& chooser) {
    return std::make_shared<CPdfStandardAlternateImageTransformImplementation>(root, options, chooser);
}

CContentRules createType3GlyphNameRules(IEDLClassFactory* factory) {
    return std::make_shared<CPdfStandardType3GlyphNameTransformImplementation>(factory);
}

} // namespace DrunVexa
