/*
 * Implements the node for a single glyph as a plain holder of its record. The record is filled in
 * at creation, and afterwards two flags, for the adjusted advance and for colour, are all that can
 * be changed in it. Both factory functions lead to the same creation from a record, and a clone is
 * initialized from the original's record before it takes over the node's own data.
 */
#include "dom/nodes/domglyph.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "common/libfont/glyphname.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMGlyph::Data, Data);

class CDOMGlyph : public IDOMGlyph {
public:
    const CClassID& getClassID() const override { return classid::CDOMGlyph; }
    eDOMNodeType getNodeType() const override { return eNodeGlyph; }
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? new CRCObjectSingle<CDOMNodeSingle<CDOMGlyph>> : nullptr;
        // The steps depend on one another and stop at the first that fails. The cast holds because
        // the object was created as this class in the line before. The glyph name is shared with
        // the original.
        return copy && copy->init(&m_data) && static_cast<CDOMGlyph&>(*copy).copyNodeData(this);
    }

    bool isAdvanceAdjusted() const override { return m_data.advanceAdjusted; }
    // This changes the flag alone; the advances keep their values and merely count or stop
    // counting.
    void setAdvanceAdjusted(bool adjusted) override { m_data.advanceAdjusted = adjusted; }
    uint16_t getGlyphIndex() const override { return m_data.glyphIndex; }
    CEDLU32String getCharacters() const override { return m_data.characters; }
    bool getSingleCharacter(char32_t& character) const override {
        // A ligature that stands for "fi" has two characters and gives false, as does a glyph
        // without characters. The string holds whole code points, so a character outside the
        // 16-bit range still counts as one. On false the output is left as it was.
        if (m_data.characters.size() != 1)
            return false;
        character = m_data.characters[0];
        return true;
    }
    shared_ptr<IDOMGlyphName> getGlyphName() const override { return m_data.glyphName; }
    bool getGlyphNameText(CEDLString& name) const override {
        // Without a name the caller's string is left untouched, so the result must be checked
        // first.
        if (m_data.glyphName)
            name = m_data.glyphName->getName();
        return bool(m_data.glyphName);
    }
    double getAdvance() const override { return m_data.advance; }
    double getYAdvance() const override { return m_data.yAdvance; }
    double getUOffset() const override { return m_data.uOffset; }
    double getVOffset() const override { return m_data.vOffset; }
    Rect getGlyphBounds() const override { return m_data.bounds; }
    bool isColored() const override { return m_data.colored; }
    void setColored(bool colored) override { m_data.colored = colored; }
    double getNominalAdvance() const override { return m_data.nominalAdvance; }
    // The record is returned by value, so changes to it don't reach the glyph.
    Data getData() const override { return m_data; }

private:
    Data m_data;
};

shared_ptr<IDOMGlyph> IDOMGlyph::create(IEDLClassFactory* factory, Data& data) {
    if (!factory)
        throwError(errBadArguments);
    return createFromRecord<IDOMGlyph>(factory, classid::CDOMGlyph, data);
}

shared_ptr<IDOMGlyph> IDOMGlyph::createFromValues(IEDLClassFactory* factory, bool advanceAdjusted, double advance,
                                                  double yAdvance, double uOffset, double vOffset,
                                                  const CEDLU32String& characters, uint16_t glyphIndex,
                                                  const shared_ptr<IDOMGlyphName>& glyphName, const Rect& bounds,
                                                  bool colored, double nominalAdvance) {
    // The record is local and serves for this one creation. The null check for the factory is left
    // to create.
    Data data;
    data.advanceAdjusted = advanceAdjusted;
    data.advance = advance;
    data.yAdvance = yAdvance;
    data.uOffset = uOffset;
    data.vOffset = vOffset;
    data.characters = characters;
    data.glyphIndex = glyphIndex;
    data.glyphName = glyphName;
    data.bounds = bounds;
    data.colored = colored;
    data.nominalAdvance = nominalAdvance;
    return create(factory, data);
}

CDOMClasses glyphClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMGlyph, createClass<CDOMNodeSingle<CDOMGlyph>>}};
    return rows;
}

} // namespace DIZ
