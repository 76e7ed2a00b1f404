// CDomDevice: what all pages and captured objects of a job share: colour spaces, caches, and the transparency that the
// graphics state asks for.
#pragma once

#include "drun/domdv/hostrecord.h"

#include "controller/values/edlcache.h"
#include "controller/values/geometry.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "rip/colour/colour.h"
#include "rip/transparency/marks.h"
#include "drun/domdv/devicefunctions.h"

#include <map>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace DIZ {
class IDOMForm;
class IDOMSoftMaskBrush;
} // namespace DIZ

namespace rip {
class face_program;
class function;
class pdf_font_data;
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

// It is 0 to 1 unless the space has one of its own.
std::pair<float, float> getRange(DIZ::IDOMColorSpace& space, uint32_t component);

// Used by the engine's thread alone, but for the form cache.
class CDomDevice : public DIZ::IRCObject {
public:
    // Throws errUndefined when the context has no host record.
    static shared_ptr<CDomDevice> create(rip::rip_context* ctx);
    explicit CDomDevice(rip::rip_context* ctx);
    ~CDomDevice() override;

    rip::rip_context* getEngineContext() const { return m_context; }
    IEDLClassFactory* getClassFactory() const { return m_factory; }
    CHostRecord& getHost() const; // throws errUndefined outside a job
    // Of the document whose content is running; 0 for PostScript.
    float getPdfVersion() const;

    // ----- transparency, as the next marks have it
    void resetForPage();
    void setTransparencyState(const rip::tr_params& state);
    // A finished mask, which transparency states name by its signature from now on.
    void addSoftMask(const shared_ptr<DIZ::IDOMSoftMaskBrush>& mask, const Matrix& toDevice, int32_t signature);
    void setBlackPointCompensation(rip::ps_value mode);
    bool hasTransparency() const;
    float getFillAlpha() const { return m_fillAlpha; }
    float getStrokeAlpha() const { return m_strokeAlpha; }
    DIZ::eBlendMode getBlendMode() const { return m_blendMode; }
    bool getAlphaIsShape() const { return m_alphaIsShape; }
    bool getTextKnockout() const { return m_textKnockout; }
    DIZ::eBlackPointCompensation getBlackPointCompensation() const { return m_blackPointCompensation; }
    const shared_ptr<DIZ::IDOMSoftMaskBrush>& getSoftMask() const { return m_softMask.brush; } // or null
    const Matrix& getSoftMaskToDevice() const { return m_softMask.toDevice; }

    // ----- colours
    // A name, array or reference. Never null: throws errBadColorSpace or errUndefined.
    shared_ptr<DIZ::IDOMColorSpace> getColourSpace(rip::ps_value space);
    shared_ptr<DIZ::IDOMColorSpace> getColourSpaceForColour(const rip::colour_record& colour);
    // Null for other names and for what is no name.
    shared_ptr<DIZ::IDOMColorSpace> getDeviceColourSpace(rip::ps_value space) const;
    // The device space of 1, 3 or 4 components; null for other numbers.
    shared_ptr<DIZ::IDOMColorSpace> getSpaceOfComponents(int32_t count) const;
    // With the page's default spaces in place of device spaces.
    shared_ptr<DIZ::IDOMColorSpace> applyDefaultColourSpaces(const shared_ptr<DIZ::IDOMColorSpace>& space);
    const shared_ptr<DIZ::IDOMBrush>& getBlack(); // shared: never change it
    // Opaque, and shared by all that is painted in the colour: never change it.
    shared_ptr<DIZ::IDOMSolidColorBrush> getBrush(const rip::colour_record& colour);
    // Of what the record paints with.
    uint64_t hashColour(const rip::colour_record& colour);

    // Profiles that the engine names by number, from 1.
    int32_t registerICCProfile(const uint8_t* bytes, int32_t length);
    // Null when no space can be made of the profile.
    shared_ptr<DIZ::IDOMColorSpace> getICCBasedSpaceForProfile(int32_t index) const;
    // The space read through a registered profile.
    shared_ptr<DIZ::IDOMColorSpace> applyICCProfile(const shared_ptr<DIZ::IDOMColorSpace>& space, int32_t index);

    // ----- patterns. Null: the shading is of a kind that the page model doesn't have.
    shared_ptr<DIZ::IDOMTransformableBrush> getShadingBrush(const rip::pattern_record& pattern);

    // ----- images: by object and colour space, with the part that shows
    DIZ::CEDLCache<std::pair<shared_ptr<DIZ::IDOMImage>, DIZ::Rect>>& getImages() { return m_images; }
    const shared_ptr<DIZ::IDOMPathGeometry>& getUnitSquare(); // shared: never change it

    // ----- fonts
    // dictionary: the document's.
    shared_ptr<CDomDvFont> getFont(const rip::pdf_font_data& font, rip::ps_value dictionary);
    // Null: it is none that the page model can take over. installed: the engine keeps it for good.
    shared_ptr<DIZ::IDOMFontSource> getFontProgram(const rip::face_program& program, bool installed);
    // The font that is already known with this one's hash, or else this one.
    shared_ptr<DIZ::IDOMFontOpenType> shareDOMFont(const shared_ptr<DIZ::IDOMFontOpenType>& font);
    // Null when the value is no CMap, or a damaged one.
    shared_ptr<CDomDvToUnicode> makeToUnicode(rip::ps_value cmap, bool simpleFont);

    // ----- layers: of an /OC entry as it stands. Null when there is none, or the document doesn't know it.
    shared_ptr<IOptionalContentDetails> makeOptionalContentDetails(rip::ps_value content);

    // ----- the document's objects that travel with the page. References in them become far references.
    CPDFFarReference getIdentity(const CPDFReference& reference) const;
    CParentTreeReader& getParentTree();
    // Of marked content. Null for what is no dictionary. May be shared: never change it.
    shared_ptr<IPDFDictionary> getPropertyList(rip::ps_value properties);
    // The entries of an image or a form that aren't in the list; null when there are none.
    shared_ptr<IPDFDictionary> collectExtraKeys(const rip::ps_dict& dictionary,
                                                std::span<const std::string_view> modelled);

    // ----- functions: a dictionary, stream, reference, or a procedure that evaluates one
    shared_ptr<DIZ::IDOMFunction> getDomFunction(rip::ps_value function);
    // Also an array of them, one for each output.
    shared_ptr<DIZ::IDOMFunction> getDomFunctions(rip::ps_value functions);

    CDeviceFunctions& getDeviceFunctions() { return m_deviceFunctions; }
    // One with one input and one output, from 0 to 1.
    shared_ptr<DIZ::IDOMFunction> sampleFunction(const rip::function& function) const;

    // ----- the engine's objects. Values are given with a reference; null stands for what is absent.
    rip::pdf_document* getPdfDocument() const; // whose content is running, or null
    CPdfObjectAccessor& getPdfObjectAccessor();
    rip::ps_value resolve(rip::ps_value value) const;
    rip::ps_value getEntry(const rip::ps_dict* dictionary, rip::ps_value key) const;
    rip::ps_value readStream(rip::ps_value stream) const; // decoded, as a string
    DIZ::CEDLVector<float> getFloatArray(rip::ps_value array) const;

    // ----- forms
    // Of all that a form takes over from the graphics state in which it is drawn; never 0.
    uint64_t hashGStateForForm();
    shared_ptr<DIZ::IDOMForm> getCachedForm(int32_t object, int32_t generation, uint64_t hash); // or null
    // Gives the form to place: an earlier capture of the object when that came out the same. Shareable: see
    // compareChildren.
    shared_ptr<DIZ::IDOMForm> addCachedForm(int32_t object, int32_t generation, uint64_t hash,
                                            const shared_ptr<DIZ::IDOMForm>& form, bool shareable);
    // Patterns and soft masks stay where they are, so a form that inherits one differs from place to place.
    bool formsDependOnPlace() const;

private:
    class CCachedFormCache;
    class CColourSpaceReader;

    shared_ptr<DIZ::IDOMICCProfile> makeICCProfile(const uint8_t* bytes, size_t length);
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
        Matrix toDevice; // from the space of the marks among which it was made
    };
    CSoftMask m_softMask;
    std::map<int32_t, CSoftMask> m_softMasks; // by signature

    shared_ptr<DIZ::IDOMColorSpace> m_gray, m_rgb, m_cmyk;
    std::map<std::string, shared_ptr<DIZ::IDOMColorSpace>> m_colourSpaces; // by digest of the array
    // The array that was converted last: mostly, the next colour is in it, too. Counted.
    rip::ps_value m_lastSpace = rip::rip_status::ok;
    shared_ptr<DIZ::IDOMColorSpace> m_lastDOMSpace;
    int m_spaceDepth = 0;                                    // of spaces being converted inside one another
    std::vector<shared_ptr<DIZ::IDOMColorSpace>> m_profiles; // that the engine registered; null: useless
    std::map<uint64_t, int32_t> m_profileNumbers;            // by hash of their bytes
    std::map<uint64_t, shared_ptr<DIZ::IDOMColorSpace>> m_profiledSpaces;
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMSolidColorBrush>> m_brushes{1000};
    shared_ptr<DIZ::IDOMBrush> m_black;

    DIZ::CEDLCache<shared_ptr<DIZ::IDOMTransformableBrush>> m_shadings{100}; // by the pattern's id

    DIZ::CEDLCache<std::pair<shared_ptr<DIZ::IDOMImage>, DIZ::Rect>> m_images{200};
    shared_ptr<DIZ::IDOMPathGeometry> m_unitSquare;
    shared_ptr<CPdfObjectAccessor> m_accessor;
    std::unique_ptr<CParentTreeReader> m_parentTree;
    DIZ::CEDLCache<shared_ptr<IPDFDictionary>> m_propertyLists{100}; // by object number

    static constexpr uint64_t mostFonts = 500;
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMFontSource>> m_fontPrograms{mostFonts}; // by hash of their bytes
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMFontOpenType>> m_domFonts{mostFonts};
    DIZ::CEDLCache<shared_ptr<CDomDvFont>> m_fonts{mostFonts}; // by their objects, or by the engine's serial
    std::unordered_map<uint64_t, shared_ptr<CDomDvToUnicode>> m_toUnicodes; // by hash of their text

    CDeviceFunctions m_deviceFunctions{m_context};
    std::unique_ptr<CCachedFormCache> m_forms;
};

} // namespace DrunVexa
