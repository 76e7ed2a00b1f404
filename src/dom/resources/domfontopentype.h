// TrueType and OpenType fonts.
#pragma once

#include "dom/resources/domfont.h"

namespace DIZ {

class IDOMFontOpenType : public IDOMFont {
public:
    // The glyph of each CID.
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
    static constexpr int32_t typeCodePCLDownload = 6; // never hinted

    // The first four bytes of the font file tell its kind.
    enum eFileKind : int32_t { eFileOther = 0, eFileTrueType, eFileCFF, eFileCollection };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMFontSource> fontSource;
        bool embedded = false;
        bool obfuscated = false; // the source's data is, by XPS's rule; getStream is always plain
        bool doNotEmbedInPDF = false;
        bool doNotEmbedInPostScript = false;
        bool subset = false;
        bool notdef = false;
        CEDLString name;
        int32_t typeCode = 0;
        int32_t descriptorFlags = -1; // of a PDF font descriptor; negative: none given
        CEDLString panose;
        shared_ptr<CCIDMap> cidMap;
    };

    // An sfnt tag by the small number that callers know it by.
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
        int32_t kind = eNone;
        void set(int32_t newKind);
    };

    static shared_ptr<IDOMFontOpenType> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);
    static shared_ptr<IDOMFontOpenType> createFromData(IEDLClassFactory* factory, Data& data);

    virtual bool isEmbedded() const = 0;
    virtual bool isObfuscated() const = 0;
    virtual bool getDoNotEmbedInPDF() const = 0;
    virtual bool getDoNotEmbedInPostScript() const = 0;
    virtual bool isSubset() const = 0;
    virtual bool getNotdef() const = 0;
    virtual void setNotdef(bool notdef) = 0;
    virtual CEDLString getFontName() const = 0; // the record's
    virtual int32_t getFontTypeCode() const = 0;
    virtual int32_t getDescriptorFlags() const = 0;
    virtual CEDLString getPanose() const = 0;
    virtual shared_ptr<CCIDMap> getCIDMap() const = 0;
    virtual void setCIDMap(const shared_ptr<CCIDMap>& map) = 0;
    virtual Data getData() const = 0;

    virtual eFileKind getFileKind() = 0;
    virtual shared_ptr<IFontOpenTypeTableAccessor> getFontOpenTypeTableAccessor(uint32_t faceIndex) = 0;
    virtual uint16_t getFsType(uint32_t faceIndex) = 0; // the embedding rights of OS/2; 0 without that table
    virtual bool isEmbeddingRestricted(uint32_t faceIndex) = 0;
    // From the font program; empty when it can't be read.
    virtual CEDLString getPostScriptName(IEDLClassFactory* factory, uint32_t faceIndex) = 0;
    virtual CEDLString getFullName(IEDLClassFactory* factory, uint32_t faceIndex) = 0;
    virtual uint32_t getGlyphCount(uint32_t faceIndex) = 0;
    // Glyph of each character code, in ascending order.
    virtual CEDLVector<std::pair<uint32_t, uint16_t>> getCodeMap(uint32_t faceIndex) = 0;

    virtual shared_ptr<IDOMFontOpenType> createRenamed(IEDLClassFactory* root, const CEDLString& name,
                                                       uint32_t faceIndex) = 0;
    // Whether every glyph's instructions are sound.
    virtual bool validateInstructions(IEDLClassFactory* root, uint32_t faceIndex) = 0;
    // Without the instructions of all glyphs, or of the unsound ones; itself when there are none.
    virtual shared_ptr<IDOMFontOpenType> stripInstructions(IEDLClassFactory* root, uint32_t faceIndex,
                                                           bool stripAll) = 0;
};

} // namespace DIZ
