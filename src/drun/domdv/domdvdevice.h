// CDomDevice: what all pages and captured objects of a job share: colour spaces, caches, and the transparency that the
// graphics state asks for.
#pragma once

#include "drun/domdv/hostrecord.h"

#include "controller/values/edlcache.h"
#include "controller/values/geometry.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "rip/graphics/colour.h"
#include "rip/graphics/transparency.h"
#include "drun/domdv/devicefunctions.h"

#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace DIZ {
class CLossReport;
class IDOMForm;
class IDOMSoftMaskBrush;
} // namespace DIZ

namespace rip {
struct drawn_soft_mask;
class face_program;
class function;
class pdf_font_data;
struct form_record;
struct pdf_document;
struct ps_dict;
} // namespace rip

namespace DrunVexa {

using DIZ::IEDLClassFactory;
using DIZ::Matrix;

class CDomDvFont;
class CDomDvToUnicode;
class CParentTreeReader;
class CPdfObjectAccessor;
class IPDFDictionary;
struct CPDFFarReference;
struct CPDFReference;

// What a soft mask is drawn from, so that the next one that is the same needn't be drawn.
struct CSoftMaskOrigin {
    uint64_t key = 0; // It is 0 for a mask that can't be found again.
    shared_ptr<DIZ::IDOMColorSpace> blendingSpace;
    uint64_t lentBefore = 0, lossesBefore = 0;
};

// Only the engine's thread uses the device, but any thread may clear its form cache.
class CDomDevice : public DIZ::IRCObject {
public:
    // Throws errUndefined when the context has no host record.
    static shared_ptr<CDomDevice> create(rip::rip_context* ctx);
    explicit CDomDevice(rip::rip_context* ctx);
    ~CDomDevice() override;

    rip::rip_context* getEngineContext() const { return m_context; }
    IEDLClassFactory* getClassFactory() const { return m_factory; }
    CHostRecord& getHost() const; // It throws errUndefined outside a job.
    // Returns the version of the document whose content is running, or 0 for PostScript.
    float getPdfVersion() const;

    // ----- transparency, as the next marks have it
    void resetForPage();
    void setTransparencyState(const rip::tr_params& state);
    // Registers a finished mask, which transparency states name by its signature from now on.
    void addSoftMask(const shared_ptr<DIZ::IDOMSoftMaskBrush>& mask, const Matrix& toDevice, int32_t signature,
                     const CSoftMaskOrigin& origin);
    struct CDrawnSoftMask {
        int32_t signature = 0;
        shared_ptr<DIZ::IDOMColorSpace> blendingSpace;
    };
    // Returns the mask if the page has drawn the same one already, into the same space, or else null. The origin waits
    // for the mask that is drawn next.
    const CDrawnSoftMask* findSoftMask(const rip::drawn_soft_mask& mask, const Matrix& toDevice,
                                       const shared_ptr<DIZ::IDOMColorSpace>& blendingSpace);
    CSoftMaskOrigin takeSoftMaskOrigin() { return std::exchange(m_nextSoftMask, {}); }
    void setBlackPointCompensation(rip::ps_value mode);
    bool hasTransparency() const;
    float getFillAlpha() const { return m_fillAlpha; }
    float getStrokeAlpha() const { return m_strokeAlpha; }
    DIZ::eBlendMode getBlendMode() const { return m_blendMode; }
    bool getAlphaIsShape() const { return m_alphaIsShape; }
    bool getTextKnockout() const { return m_textKnockout; }
    DIZ::eBlackPointCompensation getBlackPointCompensation() const { return m_blackPointCompensation; }
    const shared_ptr<DIZ::IDOMSoftMaskBrush>& getSoftMask() const { return m_softMask.brush; } // It may be null.
    const Matrix& getSoftMaskToDevice() const { return m_softMask.toDevice; }

    // ----- colours
    // Converts a name, an array or an indirect reference. Throws errBadColorSpace or errUndefined rather than return
    // null.
    shared_ptr<DIZ::IDOMColorSpace> getColourSpace(rip::ps_value space);
    shared_ptr<DIZ::IDOMColorSpace> getColourSpaceForColour(const rip::colour_record& colour);
    // Returns null unless the value is the name of a device space.
    shared_ptr<DIZ::IDOMColorSpace> getDeviceColourSpace(rip::ps_value space) const;
    // Returns the device space of 1, 3 or 4 components, and null for other numbers.
    shared_ptr<DIZ::IDOMColorSpace> getSpaceOfComponents(int32_t count) const;
    // Returns the space with the page's default spaces in place of device spaces.
    shared_ptr<DIZ::IDOMColorSpace> applyDefaultColourSpaces(const shared_ptr<DIZ::IDOMColorSpace>& space);
    // The result is shared, so it must never be changed.
    const shared_ptr<DIZ::IDOMBrush>& getBlack();
    // Returns an opaque brush. All marks of the colour share it, so it must never be changed.
    shared_ptr<DIZ::IDOMSolidColorBrush> getBrush(const rip::colour_record& colour);
    // Hashes the colour or pattern that the record paints with.
    uint64_t hashColour(const rip::colour_record& colour);

    // Registers a profile, and returns the number by which the engine names it. Numbers start at 1.
    int32_t registerICCProfile(const uint8_t* bytes, int32_t length);
    // Returns null if no space can be made of the profile.
    shared_ptr<DIZ::IDOMColorSpace> getICCBasedSpaceForProfile(int32_t index) const;
    // Returns the space as it is read through a registered profile.
    shared_ptr<DIZ::IDOMColorSpace> applyICCProfile(const shared_ptr<DIZ::IDOMColorSpace>& space, int32_t index);
    // Nothing can be blended in Lab, or in a space that no other colours can be converted to.
    bool canBlendIn(const shared_ptr<DIZ::IDOMColorSpace>& space) const;

    // ----- patterns: the brush is null if the page model doesn't have this kind of shading
    shared_ptr<DIZ::IDOMTransformableBrush> getShadingBrush(const rip::pattern_record& pattern);
    // Returns the brush with that transform, and with the current colour if the pattern has none of its own. The result
    // is shared, so it must never be changed.
    shared_ptr<DIZ::IDOMBrush> placePattern(const shared_ptr<DIZ::IDOMTransformableBrush>& source,
                                            const Matrix& transform, const rip::pattern_record& pattern);

    // ----- images: by object and colour space, with the part that shows
    DIZ::CEDLCache<std::pair<shared_ptr<DIZ::IDOMImage>, DIZ::Rect>>& getImages() { return m_images; }
    // The result is shared, so it must never be changed.
    const shared_ptr<DIZ::IDOMPathGeometry>& getUnitSquare();

    // ----- fonts
    shared_ptr<CDomDvFont> getFont(const rip::pdf_font_data& font);
    // Returns null if the page model can't take the program over. An installed program is one that the engine keeps for
    // good.
    shared_ptr<DIZ::IDOMFontSource> getFontProgram(const rip::face_program& program, bool installed);
    // Returns a program that has a blank glyph for each CID.
    const shared_ptr<DIZ::IDOMFontSource>& getBlankProgram();
    // Returns the font that is already known with the same hash, or else the given one.
    shared_ptr<DIZ::IDOMFontOpenType> shareDOMFont(const shared_ptr<DIZ::IDOMFontOpenType>& font);
    // Returns null if the value is no CMap, or a damaged one.
    shared_ptr<CDomDvToUnicode> makeToUnicode(rip::ps_value cmap, bool simpleFont);

    // ----- layers: of an /OC entry as it stands. Null when there is none, or the document doesn't know it. All content
    // that names the same object shares them.
    shared_ptr<IOptionalContentDetails> makeOptionalContentDetails(rip::ps_value content);

    // ----- the document's objects that travel with the page. References in them become far references.
    CPDFFarReference getIdentity(const CPDFReference& reference) const;
    CParentTreeReader& getParentTree();
    // Converts the property list of marked content, or returns null if it is neither a dictionary nor an array, as
    // associated files have. The result may be shared, so it must never be changed.
    shared_ptr<IPDFObject> getPropertyList(rip::ps_value properties);
    // Returns the entries of an image or a form that aren't in the list, or null if there are none.
    shared_ptr<IPDFDictionary> collectExtraKeys(const rip::ps_dict& dictionary,
                                                std::span<const std::string_view> modelled);

    // ----- functions: a dictionary, stream, reference, or a procedure that evaluates one
    shared_ptr<DIZ::IDOMFunction> getDomFunction(rip::ps_value function);
    // This also takes an array of functions, one for each output.
    shared_ptr<DIZ::IDOMFunction> getDomFunctions(rip::ps_value functions);

    CDeviceFunctions& getDeviceFunctions() { return m_deviceFunctions; }
    // Samples a function of one input and one output between 0 and 1.
    shared_ptr<DIZ::IDOMFunction> sampleFunction(const rip::function& function) const;

    // ----- the engine's objects. Values are given with a reference; null stands for what is absent.
    // Returns the document whose content is running, or null.
    rip::pdf_document* getPdfDocument() const;
    CPdfObjectAccessor& getPdfObjectAccessor();
    rip::ps_value resolve(rip::ps_value value) const;
    rip::ps_value getEntry(const rip::ps_dict* dictionary, rip::ps_value key) const;
    // It returns the decoded data as a string. Of a profile that breaks off, it returns nothing that can be used.
    rip::ps_value readStream(rip::ps_value stream, bool isProfile = false) const;
    DIZ::CEDLVector<float> getFloatArray(rip::ps_value array) const;

    // Answers pdf_resources_lent for the content that runs.
    uint64_t countLentResources() const;

    // ----- forms
    // Hashes all that a form inherits from the graphics state in which it is drawn, and its place if that counts. The
    // hash is never 0.
    uint64_t hashGStateForForm(bool withPlace);
    // Hashes what soft masks inherit, too.
    uint64_t hashGStateForMask();
    // Hashes the spaces that stand for the device spaces in the content that runs. Forms inherit them, too.
    uint64_t hashDefaultSpaces() const;
    // `around` is 0 for forms that use only their own resources, and otherwise tells those around them apart. The
    // answer may be null.
    shared_ptr<DIZ::IDOMForm> getCachedForm(int32_t object, int32_t generation, uint64_t hash, uint64_t around);
    // Returns the form to place, which is an earlier capture of the object if that came out the same. Only shareable
    // captures are compared; see compareChildren.
    shared_ptr<DIZ::IDOMForm> addCachedForm(int32_t object, int32_t generation, uint64_t hash, uint64_t around,
                                            const shared_ptr<DIZ::IDOMForm>& form, bool shareable);
    // Patterns and soft masks stay where they are, so a form that inherits one differs from place to place. And where a
    // form is too small for the numbers of device space, its capture lacks what other places show.
    bool dependsOnPlace(const rip::form_record& form) const;

private:
    class CCachedFormCache;
    class CColourSpaceReader;

    shared_ptr<IOptionalContentDetails> readOptionalContentDetails(rip::ps_value content);
    // Throws errBadColorSpace for a damaged profile, and for one that documents may not use. The key is a hash of the
    // bytes.
    shared_ptr<DIZ::IDOMColorSpaceICCBased> makeICCBasedSpace(uint64_t key, const uint8_t* bytes, size_t length);
    shared_ptr<DIZ::IDOMColorSpace> replaceAlternate(DIZ::IDOMColorSpaceDeviceN& space,
                                                     const shared_ptr<DIZ::IDOMColorSpace>& alternate) const;

    rip::rip_context* const m_context;
    IEDLClassFactory* m_factory = nullptr;

    bool m_alphaIsShape = false;
    bool m_textKnockout = true;
    DIZ::eBlendMode m_blendMode = DIZ::eBlendNormal;
    float m_fillAlpha = 1;
    float m_strokeAlpha = 1;
    DIZ::eBlackPointCompensation m_blackPointCompensation = DIZ::eBPCDefault;
    struct CSoftMask {
        shared_ptr<DIZ::IDOMSoftMaskBrush> brush;
        int32_t signature = 0;
        Matrix toDevice; // It maps from the space of the marks among which the mask was made.
    };
    CSoftMask m_softMask;
    std::map<int32_t, CSoftMask> m_softMasks; // The key is the signature.
    CSoftMaskOrigin m_nextSoftMask;
    std::unordered_map<uint64_t, CDrawnSoftMask> m_drawnSoftMasks; // The key is that of the mask's origin.

    shared_ptr<DIZ::IDOMColorSpace> m_gray, m_rgb, m_cmyk;
    struct CKnownSpace {
        shared_ptr<DIZ::IDOMColorSpace> space;
        std::shared_ptr<const DIZ::CLossReport> losses; // Null if its description is sound.
    };
    // Every page is told what the spaces of its colours have lost.
    static const shared_ptr<DIZ::IDOMColorSpace>& handOut(const CKnownSpace& known);
    // The key is a digest of the space's array.
    std::map<std::string, CKnownSpace> m_colourSpaces;
    // This is the array that was converted last, since the next colour is mostly in the same space. The device holds a
    // reference to it.
    rip::ps_value m_lastSpace = rip::rip_status::ok;
    CKnownSpace m_lastKnownSpace;
    // This counts the spaces that are being converted inside one another.
    int m_spaceDepth = 0;
    // Tells of a profile that is of no use for its colours. It is known by a hash of its bytes.
    static void reportProfile(uint64_t key);
    // These are the spaces of the profiles that the engine has registered; those of useless profiles are null.
    struct CProfile {
        uint64_t key;
        shared_ptr<DIZ::IDOMColorSpace> space;
    };
    std::vector<CProfile> m_profiles;
    // The key is a hash of the bytes.
    std::map<uint64_t, int32_t> m_profileNumbers;
    std::set<uint64_t> m_countedProfiles; // The memory that they take was counted.
    std::map<uint64_t, shared_ptr<DIZ::IDOMColorSpace>> m_profiledSpaces;
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMSolidColorBrush>> m_brushes{1000};
    shared_ptr<DIZ::IDOMBrush> m_black;

    DIZ::CEDLCache<shared_ptr<DIZ::IDOMTransformableBrush>> m_shadings{100}; // The key is the pattern's id.
    struct CPlacedPattern {
        shared_ptr<DIZ::IDOMTransformableBrush> source; // Its address is part of the key, and stays its own.
        shared_ptr<DIZ::IDOMTransformableBrush> brush;
    };
    DIZ::CEDLCache<CPlacedPattern> m_placedPatterns{100};

    struct CKnownFunction {
        shared_ptr<DIZ::IDOMFunction> function;
        std::shared_ptr<const rip::function> compiled; // Its address is the key, and stays its own.
    };
    // A stream's key is its object number. The cost is in bytes.
    DIZ::CEDLCache<CKnownFunction> m_functions{64 << 20, 100};

    DIZ::CEDLCache<std::pair<shared_ptr<DIZ::IDOMImage>, DIZ::Rect>> m_images{200};
    shared_ptr<DIZ::IDOMPathGeometry> m_unitSquare;
    shared_ptr<CPdfObjectAccessor> m_accessor;
    std::unique_ptr<CParentTreeReader> m_parentTree;
    DIZ::CEDLCache<shared_ptr<IPDFObject>> m_propertyLists{100};  // The key is the object number.
    DIZ::CEDLCache<shared_ptr<IOptionalContentDetails>> m_layers; // Those of this page, by object number.

    static constexpr uint64_t mostFonts = 500;
    // The key is a hash of the bytes.
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMFontSource>> m_fontPrograms{mostFonts};
    shared_ptr<DIZ::IDOMFontSource> m_blankProgram; // It is null until it is needed.
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMFontOpenType>> m_domFonts{mostFonts};
    // The key is the font's object number, or else the engine's serial number.
    DIZ::CEDLCache<shared_ptr<CDomDvFont>> m_fonts{mostFonts};
    // The key is a hash of the CMap's text.
    std::unordered_map<uint64_t, shared_ptr<CDomDvToUnicode>> m_toUnicodes;

    CDeviceFunctions m_deviceFunctions{m_context};
    std::unique_ptr<CCachedFormCache> m_forms;
};

} // namespace DrunVexa
