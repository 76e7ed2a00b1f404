// Gives a page's colours the spaces that the later standards allow beside the output intent. No value is converted.
#pragma once

#include "drunvexa/pdfout/colorants.h"

namespace DIZ {
class IColorManager;
}

namespace DrunVexa {

// The later standards take ICC profiles up to version 4.2. Versions 4.3 and 4.4 only add what its readers pass over, so
// such a profile keeps its colours with the older label. Others are returned as they are.
shared_ptr<DIZ::IDOMICCProfile> labelAsVersion42(DIZ::IEDLClassFactory* factory,
                                                 const shared_ptr<DIZ::IDOMICCProfile>& profile);

// A device space that the intent doesn't cover gets a profile; the intent's own profile becomes its device space; inks
// get the descriptions that the scanner has found best. The options must outlive it.
class CPdfStandardColourTransformImplementation : public ICustomTransform::IImplementation {
public:
    using Space = shared_ptr<DIZ::IDOMColorSpace>;

    CPdfStandardColourTransformImplementation(DIZ::IEDLClassFactory* factory, const CPDFOutputOptions& options,
                                              const std::shared_ptr<CPdfStandardScannerTransformImplementation>& inks);
    ~CPdfStandardColourTransformImplementation() override;

    Space getGraySubstitute(); // It returns null when DeviceGray stays.

    Space transformColorSpace(IImplementation* generic, Ref<DIZ::IDOMColorSpace> space, const State& state) override;
    Node transformGlyphs(IImplementation* generic, Ref<DIZ::IDOMGlyphs> glyphs, bool& changed,
                         const State& state) override;
    Node transformPathNode(IImplementation* generic, Ref<DIZ::IDOMPathNode> path, bool& changed,
                           const State& state) override;
    Brush transformMaskedBrush(IImplementation* generic, Ref<DIZ::IDOMMaskedBrush> brush, const State& state) override;

private:
    Space normalize(const Space& space);
    Space normalizeAnew(const Space& space);
    Space normalizeProfile(const Space& space) const;
    Space normalizeInks(const shared_ptr<DIZ::IDOMColorSpaceDeviceN>& space);
    bool intentCovers(uint8_t components) const;
    bool forbidsOverprintMode(const Brush& brush) const;

    DIZ::IEDLClassFactory* const m_factory;
    const CPDFOutputOptions& m_options;
    const std::shared_ptr<CPdfStandardScannerTransformImplementation> m_inks;
    const shared_ptr<DIZ::IColorManager> m_colorManager;
    Space m_intentSpace; // This is a device space, or null without an intent.
    uint64_t m_intentHash = 0;
    std::map<uint64_t, Space> m_results; // A null result means that the space stays as it is.
};

} // namespace DrunVexa
