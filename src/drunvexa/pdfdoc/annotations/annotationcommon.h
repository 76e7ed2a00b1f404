// This is the behaviour that all kinds of annotations share. A kind derives from CAnnotationCommon and is made by
// loadAnnotation.
#pragma once

#include "drunvexa/pdfdoc/annotations/annotationappearance.h"
#include "drunvexa/pdfdoc/annotations/annotationgeometry.h"
#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "controller/values/edltime.h"
#include "dom/nodes/contentdetails.h"

namespace DrunVexa {

// These are the arguments of IAnnotation::create.
struct CAnnotationOrigin {
    DIZ::IEDLClassFactory* factory;
    DIZ::IDOMCatalog& catalog;
    shared_ptr<IPDFObjectStore> store;
    // Also supplies the user unit that loadFromPdf keeps, which a later write needs to rescale the
    // text size in /DA.
    CPDFPageSpace space;
};

// Returns the layers that an /OC entry in the store names, or null if it names none.
shared_ptr<IOptionalContentDetails>
readOptionalContentDetails(IPDFObjectStore& store, const shared_ptr<IPDFObject>& entry, IOptionalContent* content);
shared_ptr<IAnnotation> loadWidget(const CAnnotationOrigin& origin);

// Fits the Base parameter of CAnnotationCommon, which reaches the accessors, the lock and the
// store through this->. The prefix is needed there because names from a base that depends on a
// template parameter aren't found without it.
template<class Interface> class COverDictionary : public Interface, public CObjectStoreDictImplementation {};

// Base joins the kind's interface with the dictionary accessors. The rectangle, border, geometry and appearances are
// read once, and the members hold over the dictionary from then on. Everything else is read from the dictionary at each
// call.
template<class Base, class Geometry = CNoGeometry> class CAnnotationCommon : public Base {
public:
    using eAppearanceType = IAnnotation::eAppearanceType;

    shared_ptr<IAnnotationReference> getReference() override {
        return IAnnotationReference::create(this->getRootReference()->getValue());
    }
    bool matchesReference(const shared_ptr<IAnnotationReference>& reference) override {
        // A null reference is an error and not merely a mismatch.
        if (!reference)
            DIZ::throwError(DIZ::errBadArguments);
        return reference->getIdentity() == this->getRootReference()->getValue();
    }
    IAnnotation::eAnnotationType getType() override { return annotationTypeFromSubtype(getSubtype()); }
    CEDLString getSubtype() override { return this->getNameEntry("Subtype"); }
    DIZ::Rect getRect() override { return locked(m_rect); }
    void setRect(const DIZ::Rect& rect) override {
        // Written as a negation so that NaN is refused too, as every comparison with NaN is false.
        // An empty rectangle passes.
        if (!(rect.width >= 0 && rect.height >= 0))
            DIZ::throwError(DIZ::errBadArguments);
        setLocked(m_rect, rect);
    }
    void rotate(uint16_t degrees, double pageWidth, double pageHeight) override {
        if (degrees == 0)
            return;
        // The page size is that before the turn. Angles other than 90, 180 and 270 throw here,
        // before any member has changed.
        const DIZ::Matrix turn = rotationMatrix(degrees, pageWidth, pageHeight);
        DIZ::CEDLLock lock(this->m_lock);
        if (annotationStaysUpright(*this)) {
            // Only the corner moves with the page, while size, geometry and appearances stay as
            // they are. With 90 degrees on a page 800 high, the corner (100, 50) goes to (750,
            // 100).
            const DIZ::Point corner = turn.map(m_rect.x, m_rect.y);
            m_rect = {corner.x, corner.y, m_rect.width, m_rect.height};
            return;
        }
        // This must precede the change of m_rect, because the points are relative to its corner
        // and turn within its old size. In a box of 100 by 20, a quarter turn takes the point (0,
        // 0) to (20, 0), the right top corner of the new box of 20 by 100.
        m_geometry.turn(rotationMatrix(degrees, m_rect.width, m_rect.height));
        DIZ::transformRectBounds(turn, m_rect);
        // No shift is needed, as PDF viewers fit the box of an appearance into the rectangle
        // wherever that box lies.
        m_appearances.turn(this->getFactory(), *this->getStore(), rotationMatrix(degrees, 0, 0));
    }

    CEDLString getContents() override { return this->getTextString("Contents"); }
    void setContents(const CEDLString& text) override {
        // Held over the comparison and both changes, so that no other thread sees the new contents
        // beside the old rich text. Setting the same text again keeps /RC.
        DIZ::CEDLLock lock(this->m_lock);
        if (text != getContents())
            this->removeKey("RC"); // Viewers show this rich text in place of the contents.
        this->setTextString("Contents", text);
    }
    shared_ptr<DIZ::IDOMColor> getColor() override { return this->getColorEntry("C"); }
    void setColor(const shared_ptr<DIZ::IDOMColor>& color) override { this->setColorEntry("C", color); }
    shared_ptr<DIZ::IEDLTime> getModifiedDate() override { return this->getDateEntry("M"); }
    void setModifiedDate(const shared_ptr<DIZ::IEDLTime>& time) override { this->setDateEntry("M", time); }
    CBorderStyle getBorderStyle() override { return locked(m_border); }
    void setBorderStyle(const CBorderStyle& border) override {
        checkBorderStyle(border);
        setLocked(m_border, border);
    }
    uint32_t getFlags() override { return uint32_t(this->getInteger("F", 0)); }
    // PDF integers are signed, so a set top bit makes the stored number negative: 0x80000000
    // becomes -2147483648. The cast in getFlags restores it.
    void setFlags(uint32_t flags) override { this->setObject("F", IPDFInteger::create(int32_t(flags))); }
    shared_ptr<IOptionalContentDetails> getOptionalContentDetails(IOptionalContent* content) override {
        DIZ::CEDLLock lock(this->m_lock);
        return readOptionalContentDetails(*this->getStore(), this->getDictionary()->get("OC"), content);
    }

    IAnnotation::Appearances getAppearances() override { return locked(m_appearances.getAll()); }
    shared_ptr<IAnnotationAppearance> getAppearance(eAppearanceType type, const CEDLString& state) override {
        if (type < IAnnotationAppearance::eAppearanceNormal || type > IAnnotationAppearance::eAppearanceDown)
            DIZ::throwError(DIZ::errUndefined);
        DIZ::CEDLLock lock(this->m_lock);
        // The wanted type goes first, then the normal appearance stands in for it. If "Down" has
        // no picture for a state but "Normal" has one, the normal one is returned. An appearance
        // of the wanted type without a state still wins over a normal one that names the state.
        for (const eAppearanceType wanted : {type, IAnnotationAppearance::eAppearanceNormal})
            if (const shared_ptr<IAnnotationAppearance> found = m_appearances.findShown(wanted, state))
                return found;
        DIZ::throwError(DIZ::errAppearanceNotFound);
    }
    void addAppearance(const shared_ptr<IAnnotationAppearance>& appearance) override {
        DIZ::CEDLLock lock(this->m_lock);
        m_appearances.add(this->getFactory(), *this->getStore(), appearance);
    }
    void clearAppearances() override {
        DIZ::CEDLLock lock(this->m_lock);
        // The list was filled at loading and doesn't follow the dictionary, so both have to be
        // emptied.
        m_appearances.clear();
        this->removeKey("AP");
    }
    CEDLString getAppearanceState() override { return this->getNameEntry("AS"); }
    void setAppearanceState(const CEDLString& state) override { this->setNameEntry("AS", state, {}); }
    bool hasNormalAppearance() override {
        DIZ::CEDLLock lock(this->m_lock);
        // Looks at the current /AS only, and answers false where getAppearance would throw.
        return bool(m_appearances.findShown(IAnnotationAppearance::eAppearanceNormal, getAppearanceState()));
    }

    shared_ptr<IPDFObjectStore> getObjectStore() override { return this->getStore(); }
    int32_t getStructParent() override { return this->getInteger("StructParent", -1); }
    // Any negative key becomes -1, the value that getStructParent gives for a missing entry.
    void setStructParent(int32_t key) override { this->setInteger("StructParent", std::max(key, -1), -1); }
    shared_ptr<IPDFArray> getAssociatedFiles() override { return this->getArrayEntry("AF"); }
    void setAssociatedFiles(const shared_ptr<IPDFArray>& files) override { this->setNumberedArray("AF", files); }
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(const shared_ptr<IPDFObject>& parent, const DIZ::Rect& mediaBox,
                                                       double userUnit) override {
        const CPDFPageSpace space = CPDFPageSpace::ofBoxInPoints(mediaBox, userUnit);
        DIZ::CEDLLock lock(this->m_lock);
        // All changes go into a copy. The annotation's own dictionary keeps the entries as they
        // were read, and can be prepared again for another page.
        const shared_ptr<IPDFObjectStore> store = this->copyStore();
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
        // The points are kept relative to the rectangle, so its present corner is the origin that
        // puts them back on the page. Nothing is resolved in writing, hence no resolver.
        const CPlacedDictionary placed{*dictionary, nullptr, space, {m_rect.x, m_rect.y}};
        // It names a page, and the copy may be meant for a different one.
        dictionary->remove("P");
        dictionary->put("Rect", space.makeRectArray(m_rect));
        writeBorderStyle(this->getFactory(), placed, m_border, getType());
        m_geometry.write(placed);
        // Text of size 12 that was read at user unit 1 gets size 6 on a page with user unit 2, and
        // so looks equally large.
        if (userUnit != m_userUnit && this->getObject("DA")) // It gives the text's size in units of the page.
            dictionary->put("DA", IPDFString::createTextString(
                                      scaleDefaultAppearanceFont(this->getTextString("DA"), m_userUnit / userUnit)));
        // Comes after the common entries, so a kind that overrides it finds them in place.
        writeParent(*dictionary, parent);
        store->markRootDirty();
        return store;
    }

    // Call it once, on a new annotation that nobody else has yet: it takes no lock, and the
    // geometries append to their lists. The store has to be set first, since the dictionary and
    // the resolver come from it.
    void loadFromPdf(const CAnnotationOrigin& origin) {
        this->setFactoryAndStore(origin.factory, origin.store);
        const shared_ptr<IPDFDictionary> dictionary = this->getDictionary();
        CPlacedDictionary placed{*dictionary, this->getResolver(), origin.space, {}};
        m_userUnit = origin.space.userUnit;
        m_rect = readAnnotationRect(placed);
        // The geometry is measured from this corner, so the rectangle has to be read before it.
        placed.origin = {m_rect.x, m_rect.y};
        m_border = readBorderStyle(placed);
        m_appearances.read(origin.factory, origin.catalog, *origin.store);
        m_geometry.read(placed);
    }

protected:
    // Fills a new annotation that has not been loaded.
    void copyInto(CAnnotationCommon& copy) const {
        // Only the source is locked, as the copy isn't shared yet. Store and appearances are
        // duplicated to keep later changes to one from reaching the other.
        DIZ::CEDLLock lock(this->m_lock);
        copy.setFactoryAndStore(this->getFactory(), this->copyStore());
        copy.m_userUnit = m_userUnit;
        copy.m_rect = m_rect;
        copy.m_border = m_border;
        copy.m_geometry = m_geometry;
        copy.m_appearances = m_appearances.clone();
        this->finishCopy(copy);
    }
    // An override gets the copy as this class and has to cast it to its own kind to fill that
    // kind's members.
    virtual void finishCopy(CAnnotationCommon& /*copy*/) const {}
    virtual void writeParent(IPDFDictionary& /*dictionary*/, const shared_ptr<IPDFObject>& /*parent*/) {}

    // Returns by value, so the copy is finished before the lock is released. A reference would be
    // read without it.
    template<class T> T locked(const T& member) const {
        DIZ::CEDLLock lock(this->m_lock);
        return member;
    }
    template<class T> void setLocked(T& member, const T& value) {
        DIZ::CEDLLock lock(this->m_lock);
        member = value;
    }

    // Its points count from the corner of m_rect. That is why setRect moves them along without
    // touching them.
    Geometry m_geometry;
    CAppearanceList m_appearances;
    double m_userUnit = 1; // It is that of the page on which the annotation was read.

private:
    DIZ::Rect m_rect;
    CBorderStyle m_border;
};

template<class Kind> class CCloneableAnnotation : public Kind {
public:
    // Lives in the outermost class because only there the complete type to create is known. A kind
    // adds its own members through finishCopy.
    shared_ptr<IAnnotation> clone() override {
        const shared_ptr<CCloneableAnnotation> copy(new DIZ::CRCObjectSingle<CCloneableAnnotation>);
        this->copyInto(*copy);
        return copy;
    }
};

template<class Kind> shared_ptr<IAnnotation> loadAnnotation(const CAnnotationOrigin& origin) {
    const shared_ptr<Kind> annotation(new DIZ::CRCObjectSingle<CCloneableAnnotation<Kind>>);
    annotation->loadFromPdf(origin);
    return annotation;
}

} // namespace DrunVexa
