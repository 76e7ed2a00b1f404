// Little CMS for the colour manager: opened profiles, and transforms between them. Both never change and are shared by
// all threads.
#pragma once

#include "controller/edllock.h"
#include "controller/edlobject.h"
#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"
#include "dom/domtypes.h"

#include <mutex>
#include <span>

namespace DIZ {

// This lock is held while the library makes a transform or does anything else that isn't thread-safe.
CEDLCriticalSection& lcmsGlobalLock();

class CLcmsProfile : public IRCObject {
public:
    // Damaged data throw errBadColorSpace.
    static shared_ptr<CLcmsProfile> create(std::span<const uint8_t> data);
    static shared_ptr<CLcmsProfile> createXYZ();
    ~CLcmsProfile() override;

    // These return four-byte signatures from the profile's header.
    uint32_t getColorSpace() const { return m_colorSpace; }
    uint32_t getPCS() const { return m_pcs; }
    uint32_t getDeviceClass() const { return m_deviceClass; }
    uint8_t getNumComponents() const;
    uint8_t getNumPCSComponents() const; // For a device link, these are its outputs.
    eRenderingIntent getRenderingIntent() const;
    bool isDeviceLink() const;
    // Tells whether PDF and PostScript have a colour space for the profile: it describes gray, RGB, CMYK or a CIE
    // space. Colours of other inks, or of hue and saturation, would be taken for one of these.
    bool suitsDocuments() const;
    // Tells whether colours can be converted to the profile's. Those of scanners only lead away from them.
    bool isDestination() const;
    bool isLab() const;
    bool isPCSLab() const;
    bool isIntentSupported(eRenderingIntent intent, bool asInput) const;
    void getVersion(uint8_t& major, uint8_t& minor) const;
    CEDLString getDescription() const; // It is empty when the profile has none.
    CEDLVector<CEDLString> getColorantNames() const;
    uint64_t getHash() const { return m_hash; } // The hash covers the profile's data.

    CEDLVector<uint8_t> getPostScriptCSA(eRenderingIntent intent) const;
    bool getEmbeddedPostScriptCSA(CEDLVector<uint8_t>& text) const;

protected:
    friend class CLcmsTransform;
    CLcmsProfile(void* handle, uint64_t hash);

private:
    void* const m_handle;
    mutable std::once_flag m_isTried; // isDestination sets both.
    mutable bool m_isDestination = false;
    const uint64_t m_hash;
    const uint32_t m_colorSpace, m_pcs, m_deviceClass, m_version;
};

enum eCmmPixelType : uint32_t { eCPT8, eCPT8Alpha, eCPT16, eCPT16Alpha, eCPTFloat, eCPTFloatAlpha };

class CLcmsTransform : public IRCObject {
public:
    // The destination is null when the source is a device link. Tables make 8-bit pixels of several components quick.
    static shared_ptr<CLcmsTransform> create(const shared_ptr<CLcmsProfile>& source,
                                             const shared_ptr<CLcmsProfile>& destination, eCmmPixelType pixelType,
                                             eRenderingIntent intent, eBlackPointCompensation blackPointCompensation,
                                             bool withTables = true);
    // This transform finds the colours that the destination can't show.
    static shared_ptr<CLcmsTransform> createGamutTest(const shared_ptr<CLcmsProfile>& source,
                                                      const shared_ptr<CLcmsProfile>& destination,
                                                      eRenderingIntent intent,
                                                      eBlackPointCompensation blackPointCompensation);
    ~CLcmsTransform() override;

    // Alpha isn't written.
    void transform(const void* source, void* destination, uint32_t count) const;
    // This works on a gamut test only. The colours are floats in the source space.
    bool inGamut(const float* colors, uint32_t count) const;

protected:
    explicit CLcmsTransform(void* handle, uint32_t inputs) : m_handle(handle), m_inputs(inputs) {}

private:
    void keepGrays(uint32_t outputs, bool hasAlpha);

    void* const m_handle;
    const uint32_t m_inputs; // A source colour has this many components.
    // The library computes every pixel of a gray image anew, which is slow, so the results for all 256 bytes are kept
    // here. Transforms of other pixels leave these members empty.
    CEDLVector<uint8_t> m_grays;
    uint32_t m_outputs = 0, m_alphaBytes = 0;
};

} // namespace DIZ
