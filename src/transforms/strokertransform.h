// Replaces the strokes that an output can't draw by their outlines.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// A stroke is outlined when one of the rules below holds. By default only setStrokeAll is on.
class IStrokerTransform : public ITransform {
public:
    static shared_ptr<IStrokerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IAbort>& abort = nullptr);

    // The resolution decides how fine the outlines are, and how wide a hairline is. The default is 300 dots per inch.
    virtual void setResolution(float resolution) = 0;
    // Both presets start from the default settings, the resolution included.
    virtual void setXPSPreset() = 0;
    virtual void setPCLPreset() = 0;

    virtual void setStrokeAll(bool outline) = 0;
    virtual void setStrokeDashed(bool outline) = 0;
    // Outlines strokes that are painted with an untiled image brush or visual brush.
    virtual void setStrokeUntiledBrushes(bool outline) = 0;
    // Outlines strokes of this miter style, but only if a corner exceeds the miter limit, because only there do the
    // styles differ.
    virtual void setStrokeMiterStyle(DIZ::eMiterStyle style, bool outline) = 0;
    // Miters that can't grow longer than this many pixels don't count.
    virtual void setMiterThreshold(float pixels) = 0;
    virtual void setStrokeLineCap(DIZ::eLineCap cap, bool outline) = 0;
    virtual void setStrokeDashCap(DIZ::eLineCap cap, bool outline) = 0;
    virtual void setStrokeMismatchedCaps(bool outline) = 0;
    virtual void setStrokeMismatchedDashCaps(bool outline) = 0;
    virtual void setStrokeLineJoin(DIZ::eLineJoin join, bool outline) = 0;
    // Outlines geometries that have segments which are left out of the stroke.
    virtual void setStrokeUnstrokedSegments(bool outline) = 0;
};

} // namespace DrunVexa
