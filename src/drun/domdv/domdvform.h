// Captures a form: its content is kept once in an IDOMForm, which instances place.
#pragma once

#include "drun/domdv/domdvinstance.h"

#include "dom/nodes/domform.h"

namespace DrunVexa {

class CDomFormDvInstance : public CDomDvInstance {
public:
    // The engine's state is that in which the form is recorded; the enclosing instance is the one that will place it.
    static shared_ptr<CDomFormDvInstance> create(const shared_ptr<CDomDevice>& device, CDomDvInstance* enclosing);
    explicit CDomFormDvInstance(const shared_ptr<CDomDevice>& device) : CDomDvInstance(device) {}

    void setFormDetails(const rip::form_record& form);
    rip::rip_status takeRecording(rip::display_list*& list) override;

private:
    shared_ptr<DIZ::IDOMForm> m_form;
    int32_t m_object = -1, m_generation = -1; // Both are -1 if the form has no stream.
    uint64_t m_hash = 0;                      // It hashes the graphics state in which the capture began.
    uint64_t m_lentBefore = 0;                // The content around had lent so much when the capture began.
    bool m_shareable = false;
    bool m_hasGroup = false;
    uint64_t m_lossesBefore = 0;
};

} // namespace DrunVexa
