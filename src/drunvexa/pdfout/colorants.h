// The later standards want each ink described alike wherever it is used, and named in UTF-8.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include "dom/paint/domdevicen.h"
#include "transforms/framework/customtransform.h"

#include <map>
#include <set>

namespace DrunVexa {

// Bits of CPDFOutputOptions::deviceNErrorHandling.
enum eDeviceNRule : uint32_t {
    eDeviceNRuleUndescribed = 0x01,  // A colorant of an NChannel space has no description of its own.
    eDeviceNRuleInconsistent = 0x02, // Two descriptions of one colorant differ.
    eDeviceNRuleTooLate = 0x04,      // A better description comes after the colorant was written.
    eDeviceNRuleDotGain = 0x08,      // A colorant has a dot gain function.
    eDeviceNRuleProcessSpace = 0x10, // The process space is not the output intent's.
    eDeviceNRuleNames = 0x20,        // A colorant's name is not UTF-8.
};
// The bit of CPDFOutputOptions::extendedGraphicsStateErrorHandling.
inline constexpr uint32_t transferFunctionRule = 0x01;

// Gathers the best description of each colorant. It changes nothing. The options must outlive it.
class CPdfStandardScannerTransformImplementation : public ICustomTransform::IImplementation {
public:
    CPdfStandardScannerTransformImplementation(DIZ::IEDLClassFactory* factory, const CPDFOutputOptions& options)
        : m_factory(factory), m_options(options) {}

    void scan(DIZ::IDOMColorSpaceDeviceN& space);
    // Returns the best description of a colorant of a scanned space. That description is final from now on.
    shared_ptr<DIZ::IDOMDeviceNColorant> useColorant(const CEDLString& name);

    shared_ptr<DIZ::IDOMColorSpace> transformColorSpace(IImplementation* generic, Ref<DIZ::IDOMColorSpace> space,
                                                        const State& state) override;
    Node transform(IImplementation* generic, Ref<DIZ::IDOMNode> node, bool& changed, bool descend,
                   const State& state) override;

private:
    // Tells where a description comes from, the worst kind first. A native one has the output intent's space as its
    // alternate.
    enum class eKind { process, sampled, sampledNative, separation, separationNative, own };
    struct CStandardColorantInfo {
        eKind kind;
        shared_ptr<DIZ::IDOMDeviceNColorant> colorant;
        bool used = false;
    };

    CStandardColorantInfo describe(DIZ::IDOMColorSpaceDeviceN& space, uint8_t index) const;
    // Returns null if the name is not that of a process colour.
    shared_ptr<DIZ::IDOMFunction> makeProcessTint(const CEDLString& name) const;
    void checkConsistency(const CStandardColorantInfo& known, const CStandardColorantInfo& found) const;
    bool refuses(eDeviceNRule rule) const { return m_options.deviceNErrorHandling & rule; }

    DIZ::IEDLClassFactory* const m_factory;
    const CPDFOutputOptions& m_options;
    std::map<CEDLString, CStandardColorantInfo> m_colorants;
    std::set<uint64_t> m_scannedSpaces;
};

// Renames colorants, so that different ones keep different names throughout the file.
std::shared_ptr<ICustomTransform::IImplementation> createColourantNameRules(DIZ::IEDLClassFactory* factory,
                                                                            const CPDFOutputOptions& options);

// These two serve to make changed copies of a colorant.
DIZ::IDOMDeviceNColorant::Data getColorantData(const DIZ::IDOMDeviceNColorant& colorant);
shared_ptr<DIZ::IDOMDeviceNColorant> createColorant(DIZ::IEDLClassFactory* factory,
                                                    DIZ::IDOMDeviceNColorant::Data data);
// Returns the names of the process colorants of a device space with 1, 3 or 4 components.
DIZ::CEDLVector<CEDLString> getProcessNames(uint8_t components);

} // namespace DrunVexa
