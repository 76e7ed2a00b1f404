// TrueType and OpenType fonts.
#pragma once

#include "dom/resources/domfont.h"

namespace DIZ {

class IDOMFontOpenType : public IDOMFont {
public:
    // The map gives the glyph index of each CID of a character collection.
    class CCIDMap : public IRCObject {
    public:
        CCIDMap(CEDLString registry, CEDLString ordering, uint32_t supplement, CEDLVector<uint16_t> glyphs)
            : registry(std::move(registry)), ordering(std::move(ordering)), supplement(supplement),
              glyphs(std::move(glyphs)) {}
        const CEDLString registry;
        const CEDLString ordering;
        const uint32_t supplement;
        const CEDLVector<uint16_t> glyphs;
    };

    static constexpr int32_t typeCodeUnchecked = 2;   // hasValidGlyphs takes every glyph of such a font for granted.
    static constexpr int32_t typeCodeOwnNotdef = 5;   // Such a font gets glyph names only if its glyph 0 shows nothing.
    static constexpr int32_t typeCodePCLDownload = 6; // Fonts that a PCL job downloads are never hinted.

    // The first four bytes of the font file tell its kind.
    enum eFileKind : int32_t { eFileOther = 0, eFileTrueType, eFileCFF, eFileCollection };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMFontSource> fontSource;
        bool embedded = false;
        // If true, the source's data is obfuscated as XPS prescribes. getStream always delivers plain data.
        bool obfuscated = false;
        bool doNotEmbedInPDF = false;
        bool doNotEmbedInPostScript = false;
        bool subset = false;
        CEDLString name;
        int32_t typeCode = 0; // This is 0 for most fonts; see the codes above.
        // These are the flags of a PDF font descriptor, or negative if none were given.
        int32_t descriptorFlags = -1;
        CEDLString panose;
        shared_ptr<CCIDMap> cidMap;
    };

    // Translates the small numbers by which callers name sfnt tags into the tags themselves.
    struct Signature {
        enum eKind : int32_t {
            eNone = -1,
            eTrueType,
            eOTTO,
            eTTCF,
            eBASE,
            eCmap,
            eGSUB,
            eLTSH,
            eOS2,
            eHead,
            eHhea,
            eVhea,
            eMaxp,
            eName,
            eCvt,
            eFpgm,
            eGasp,
            eGdir,
            eGlyf,
            eLoca,
            ePost,
            ePrep,
            eMort,
            eHmtx,
            eVmtx,
            eVORG,
        };
        uint32_t tag = 0;
        eKind kind = eNone;
        void set(eKind newKind);
    };

    static shared_ptr<IDOMFontOpenType> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);
    static shared_ptr<IDOMFontOpenType> createFromData(IEDLClassFactory* factory, Data& data);

    virtual bool isEmbedded() const = 0;
    virtual bool isObfuscated() const = 0;
    virtual bool getDoNotEmbedInPDF() const = 0;
    virtual bool getDoNotEmbedInPostScript() const = 0;
    virtual bool isSubset() const = 0;
    virtual CEDLString getFontName() const = 0; // Returns the name in the record, not that in the font file.
    virtual int32_t getFontTypeCode() const = 0;
    virtual int32_t getDescriptorFlags() const = 0;
    virtual shared_ptr<CCIDMap> getCIDMap() const = 0;
    virtual void setCIDMap(const shared_ptr<CCIDMap>& map) = 0;
    virtual Data getData() const = 0;

    virtual eFileKind getFileKind() = 0;
    virtual shared_ptr<IFontOpenTypeTableAccessor> getFontOpenTypeTableAccessor(uint32_t faceIndex) = 0;
    // Lets go of the complete file that was built of a bare program. Whoever needs it again gets a new one.
    virtual void releaseFile() = 0;
    // Returns the embedding rights of the OS/2 table, or 0 if the font has no such table.
    virtual uint16_t getFsType(uint32_t faceIndex) = 0;
    virtual bool isEmbeddingRestricted(uint32_t faceIndex) = 0;
    // These read the font's 'name' table, and return an empty string if that fails.
    virtual CEDLString getPostScriptName(IEDLClassFactory* factory, uint32_t faceIndex) = 0;
    virtual CEDLString getFullName(IEDLClassFactory* factory, uint32_t faceIndex) = 0;
    virtual uint32_t getGlyphCount(uint32_t faceIndex) = 0;
    // Returns the glyph index of each character code, in ascending order of the codes.
    virtual CEDLVector<std::pair<uint32_t, uint16_t>> getCodeMap(uint32_t faceIndex) = 0;

    // Returns a new font that holds this one face under another name.
    virtual shared_ptr<IDOMFontOpenType> createRenamed(IEDLClassFactory* root, const CEDLString& name,
                                                       uint32_t faceIndex) = 0;
    // Returns true if the TrueType instructions of all glyphs are valid. A CFF font has none, and always passes.
    virtual bool validateInstructions(IEDLClassFactory* root, uint32_t faceIndex) = 0;
    // Returns a font without the instructions of all glyphs (stripAll) or of the invalid ones. If there is nothing to
    // strip, it returns this font.
    virtual shared_ptr<IDOMFontOpenType> stripInstructions(IEDLClassFactory* root, uint32_t faceIndex,
                                                           bool stripAll) = 0;
};

} // namespace DIZ
