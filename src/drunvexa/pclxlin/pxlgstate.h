// The graphics state of PCL XL. What can be large is shared between its copies and never changes.
#pragma once

#include "drunvexa/pclxlin/pxlpath.h"

#include "drunvexa/pclfonts/symbolsets.h"
#include "drunvexa/printjob/ropgroup.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"

#include <array>
#include <map>
#include <memory>
#include <vector>

namespace DrunVexa {

class IPxlFont;

// The copies of this map share their entries until one of them changes.
template<class Key, class Value> class CSharedMap {
public:
    // Returns null if the key is absent.
    const Value* find(const Key& key) const {
        if (!m_entries)
            return nullptr;
        const auto found = m_entries->find(key);
        return found == m_entries->end() ? nullptr : &found->second;
    }
    void set(const Key& key, Value value) { getOwnEntries().insert_or_assign(key, std::move(value)); }
    void remove(const Key& key) { getOwnEntries().erase(key); }

private:
    using Entries = std::map<Key, Value>;
    Entries& getOwnEntries() {
        if (m_entries.use_count() != 1)
            m_entries = std::make_shared<Entries>(m_entries ? *m_entries : Entries());
        return *m_entries;
    }

    std::shared_ptr<Entries> m_entries;
};

struct CPxlRastPattern {
    Point destinationSize; // The size is in user units.
    shared_ptr<DIZ::IDOMImage> image;
};
using CPxlPatterns = CSharedMap<int64_t, CPxlRastPattern>;

// The clip is the intersection of a list of paths. This is one of them.
struct CPxlClipItem {
    std::shared_ptr<const CPxlClipItem> outer; // This item was set before it.
    size_t depth;                              // This many items were set before it.
    CPxlPath path;                             // The path of an exterior region includes the page's rectangle.
    DIZ::eFillRule fillRule;
};

enum ePxlObjectType { ePxlText, ePxlVector, ePxlRaster };

// Says how a printer is to render each type of object. The values are those that the job gave.
struct CPxlRenderSettings {
    using CByObjectType = std::array<int32_t, 3>;
    CByObjectType halftoneMethod{0, 1, 2};
    CByObjectType adaptiveHalftoning{1, 1, 1};
    CByObjectType colorTreatment{1, 1, 1};
    CByObjectType colorTrapping{2, 2, 2};
    CByObjectType neutralAxis{0, 0, 1};
    bool operator==(const CPxlRenderSettings&) const = default;
};

struct CPxlGraphicsState {
    Matrix ctm; // This leads from user units to page units.
    CPxlPath path;
    DIZ::eFillRule fillRule = DIZ::eFillNonZero;
    std::shared_ptr<const CPxlClipItem> clip; // With null the whole page is painted.
    DIZ::eFillRule clipRule = DIZ::eFillNonZero;

    // A null brush or pen paints nothing. A pattern's transform leads to page units, so the pattern stays where it was
    // selected.
    shared_ptr<DIZ::IDOMBrush> brush, pen;
    shared_ptr<DIZ::IDOMColorSpace> colorSpace;
    std::shared_ptr<const std::vector<uint8_t>> palette;
    CPxlPatterns tempPatterns;
    CRopMode rop;
    CPxlRenderSettings render;

    double penWidth = 1;
    double miterLimit = 10;
    DIZ::eLineCap lineCap = DIZ::eCapFlat;
    std::optional<DIZ::eLineJoin> lineJoin = DIZ::eJoinMiter; // Without a join, segments meet with their caps.
    std::shared_ptr<const std::vector<double>> dashes;        // Null means a solid line.
    double dashOffset = 0;

    IPxlFont* font = nullptr; // The font store owns it.
    shared_ptr<IBuiltInSymbolSet> symbolSet;
    double charSize = 0; // This is the size of an em, or of a bitmap font's dot, in user units.
    double charAngle = 0;
    Point charScale{1, 1};
    Point charShear;
    double charBoldValue = 0;
    bool verticalSubstitution = false;
    bool verticalWriting = false;
};

// Returns a rotation that is counterclockwise as seen with y down.
inline Matrix makeRotation(double degrees) {
    Matrix rotation;
    DIZ::rotateMatrix(rotation, -std::fmod(degrees, 360) * std::numbers::pi / 180);
    return rotation;
}

} // namespace DrunVexa
