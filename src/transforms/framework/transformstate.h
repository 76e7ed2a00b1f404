// What surrounds a node or a brush while a transform walks a page.
#pragma once

#include "dom/domtypes.h"
#include "platform/workbudget.h"

#include <typeinfo>

namespace DrunVexa {

enum eBrushUse : int32_t { eBrushUseNone = 0, eBrushUseFill = 2, eBrushUseStroke = 3, eBrushUseOpacityMask = 4 };

// Chooses the parts of the state that a walk keeps up to date, and that its cached results depend on.
struct CTransformTracking {
    bool linearPart = false; // This is the matrix without its translation.
    bool translation = false;
    bool clipBounds = false;
    bool clip = false;
    bool renderingIntent = false; // This includes the black point compensation.
    bool edgeMode = false;
    bool brushUse = false;
    bool uncoloredPattern = false;

    bool needsMatrix() const { return linearPart || translation || clipBounds || clip; }
    static constexpr CTransformTracking all() { return {true, true, true, true, true, true, true, true}; }
};

// What a transform tells itself for further down the walk: a record of its own, or a mere fact, which is a type without
// members. Whoever asks gets nothing but what was noted under that type.
class CTransformNote {
public:
    CTransformNote() = default;
    template<class Record> CTransformNote(Record* record) : m_type(&typeid(Record)), m_record(record) {}
    template<class Fact> static CTransformNote of() {
        CTransformNote note;
        note.m_type = &typeid(Fact);
        return note;
    }

    template<class Fact> bool is() const { return m_type && *m_type == typeid(Fact); }
    // Returns null if there is no such record.
    template<class Record> Record* get() const { return is<Record>() ? static_cast<Record*>(m_record) : nullptr; }

private:
    const std::type_info* m_type = nullptr;
    void* m_record = nullptr;
};

// The state holds no counted references: what it points to lives further up the walk. The default state is that outside
// a page.
struct CTransformState {
    // This is a list of the forms and Type 3 fonts whose content the walk is in, the innermost first.
    struct CEnclosing {
        const void* object;
        const CEnclosing* next;
    };

    // The depth needs a limit because transforms recurse, and the page model nests without one.
    static constexpr uint32_t deepestNesting = 1000;

    DIZ::Matrix matrix; // The matrix leads to the page.
    bool hasBounds = false;
    DIZ::Rect bounds = DIZ::emptyRect; // The bounds are in the page's space. Nothing outside them is seen.
    // This is the innermost clip. It is valid until its node gets another one.
    const DIZ::IDOMPathGeometry* clip = nullptr;
    bool hasRenderingIntent = false;
    DIZ::eRenderingIntent renderingIntent = DIZ::eIntentPerceptual;
    DIZ::eBlackPointCompensation blackPointCompensation = DIZ::eBPCDefault;
    DIZ::eEdgeMode edgeMode = DIZ::eEdgeNormal;
    eBrushUse brushUse = eBrushUseNone;
    bool uncoloredPattern = false; // The content is a stencil, whose own colours don't show.
    uint32_t depth = 0;            // This many nodes lie above.
    const CEnclosing* enclosing = nullptr;
    CTransformNote note;                     // It is the transform's own, and lives further up the walk.
    platform::work_budget* budget = nullptr; // The walk's work is counted here. It is null outside a walk.

    // Returns the state inside a node that has no parent.
    static CTransformState initRoot(const DIZ::IDOMNode& node);
    // Returns the state inside a node: under its transform and within its clip. A page clips to its rectangle. A form
    // instance adds only its own transform; the form's matrix and box follow with the form. Throws errNode for content
    // that is nested too deeply.
    CTransformState forNode(const DIZ::IDOMNode& node,
                            const CTransformTracking& tracking = CTransformTracking::all()) const;
    // Returns the state for the content of a brush. A masked brush keeps the matrix, since its sub-brush lies in the
    // node's space. Content that is repeated in tiles has no bounds.
    CTransformState forBrush(const DIZ::IDOMBrush& brush, eBrushUse use) const;

    // Intersects the bounds with an area, which is given in the space that the matrix maps from.
    void limitBounds(DIZ::Rect area);
    // Returns the intent of the nearest node that has one, or else that of the colour space.
    DIZ::eRenderingIntent getRenderingIntent(const DIZ::IDOMColorSpace& space) const;
    bool isWithin(const void* formOrFont) const;
    // Folds the tracked parts into a cache key.
    void hash(const CTransformTracking& tracking, uint64_t& key) const;
};

// Maps the viewbox of a visual or image brush onto its viewport. A side without length isn't scaled.
DIZ::Matrix mapViewboxToViewport(const DIZ::Rect& viewbox, const DIZ::Rect& viewport);
// Maps the pixels of an image brush's image onto the brush's viewport.
DIZ::Matrix mapPixelsToViewport(const DIZ::IDOMImageBrush& brush, DIZ::IImageFrame& frame);

} // namespace DrunVexa
