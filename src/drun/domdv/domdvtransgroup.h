// A transparency group that is being drawn: it becomes a node, the page's own group, or a soft mask.
#pragma once

#include "drun/domdv/domdvdevice.h"
#include "drun/domdv/domdvstate.h"

#include "rip/graphics/transparency.h"

namespace DrunVexa {

class IPDFFarReference;

class CDomDvTransGroupState : public IDomDvState {
public:
    CDomDvTransGroupState(CDomDvInstance& instance, const rip::tr_group_params& params);
    ~CDomDvTransGroupState() override;

    void popState() override;

    bool isSoftMask() const { return m_softMask; }
    shared_ptr<DIZ::IDOMColorSpace> getColourSpace() const; // It may be null.
    void setColourSpace(const shared_ptr<DIZ::IDOMColorSpace>& space);
    void setObject(const shared_ptr<IPDFFarReference>& object);
    // These three apply to soft masks only.
    void setTransferFunction(const shared_ptr<DIZ::IDOMFunction>& function) { m_transfer = function; }
    void setBackdropColour(const shared_ptr<DIZ::IDOMColor>& colour) { m_backdrop = colour; }
    void setSignature(int32_t signature) { m_signature = signature; }

protected:
    DIZ::IDOMNode* findNode() override;

private:
    shared_ptr<DIZ::IDOMTransparencyGroup> m_group; // If it is null, marks go to the level below.
    bool m_ofPage = false;
    bool m_softMask = false;
    bool m_byLuminosity = false;
    int32_t m_signature = 0;
    CSoftMaskOrigin m_origin;
    shared_ptr<DIZ::IDOMFunction> m_transfer;
    shared_ptr<DIZ::IDOMColor> m_backdrop;
};

} // namespace DrunVexa
