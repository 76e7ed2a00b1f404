// Captures the cell of a tiling pattern into a brush.
#pragma once

#include "drun/domdv/domdvinstance.h"

#include "dom/paint/domtilingbrush.h"

namespace DrunVexa {

class CDomPatternDvInstance : public CDomDvInstance {
public:
    // The engine's state is that in which the cell is recorded.
    static shared_ptr<CDomPatternDvInstance> create(const shared_ptr<CDomDevice>& device);
    explicit CDomPatternDvInstance(const shared_ptr<CDomDevice>& device) : CDomDvInstance(device) {}

    bool isPaint() const override { return true; }
    void beginCell(const rip::pattern_record& pattern);
    rip::rip_status takeRecording(rip::display_list*& list) override;

private:
    void limitOverlap();

    // Its transform maps the cell to the space that patterns are relative to.
    shared_ptr<DIZ::IDOMTilingPatternBrush> m_cell;
};

} // namespace DrunVexa
