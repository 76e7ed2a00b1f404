// Captures the appearance streams of annotations: each becomes a form that hangs on the page.
#include "drun/domdv/domdvinstance.h"
#include "drun/domdv/formattachments.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"
#include "rip/kernel/dict.h"
#include "rip/pdf/appearance.h"
#include "rip/pdf/document.h"
#include "drunvexa/pagelevelmetadata.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

namespace {

// Smaller boxes are enlarged while they are drawn, so that their paths keep their precision.
constexpr double smallestExtent = 4;

// The engine draws only what lies on its page, and a stream's box may lie anywhere.
Matrix placeOnPage(const Rect& box, double pageSide) {
    const double extent = std::max(box.width, box.height);
    // Written as a negated comparison so that a NaN extent also leaves the matrix unchanged
    // instead of reaching the division below.
    if (box.isEmpty() || !(extent > 0))
        return {};
    // The test uses the square on the longer side, so a wide, flat box near the top edge may be
    // moved although it would fit.
    if (extent >= smallestExtent && box.x >= 0 && box.y >= 0 && box.x + extent <= pageSide &&
        box.y + extent <= pageSide)
        return {};
    // With a page side of 600, a box of extent 2 is drawn at scale 300 and one of extent 1200 at
    // 0.5; one that merely lies off the page keeps scale 1 and is only moved.
    const double scale = extent >= smallestExtent && extent <= pageSide ? 1 : pageSide / extent;
    return {scale, 0, 0, scale, -box.x * scale, -box.y * scale};
}

// Lives on the instance's state stack while one appearance stream runs. The constructor builds the
// form and its nested groups, findNode() hands out the innermost node for content, and popState()
// hangs the finished form on the page.
class CDomDvAnnotationState : public IDomDvState {
public:
    CDomDvAnnotationState(CDomDvInstance& instance, rip::appearance_request& request)
        : IDomDvState(instance, eStateAnnotation), stream(*request.stream), m_device(*instance.getDevice()),
          m_dictionary(request.stream->dictionary),
          m_form(IDOMForm::create(m_device.getClassFactory(), Matrix(), readBox())), m_target(m_form) {
        m_form->setProperty("AnnotAPObject", PValue(request.stream->number));
        m_form->setProperty("AnnotAPGeneration", PValue(request.stream->generation));
        // Without six readable numbers the form keeps the matrix it was created with.
        if (float m[6]; readNumbers("Matrix"_n, m))
            m_form->setMatrix({m[0], m[1], m[2], m[3], m[4], m[5]});
        attachToForm(m_device, *m_form, stream);
        openLayer();
        openGroup();
        const IDOMFixedPage& page = *instance.getPage();
        // The shorter page side, converted to points, bounds a square that fits the page in either
        // orientation.
        const Matrix placement = placeOnPage(m_form->getBounds(false, false),
                                             std::min(page.getWidth(), page.getHeight()) / pointsToPageUnits);
        request.placement = {float(placement.a), 0, 0, float(placement.d), float(placement.e), float(placement.f)};
        // The engine draws with the placement applied, so this innermost group undoes it: a box at
        // (10, 20) drawn at scale 300 is brought back by scale 1/300 and offset (10, 20).
        if (Matrix back; placement != Matrix() && invertMatrix(placement, back))
            open(IDOMGroup::create(m_device.getClassFactory(), back));
    }

    IDOMNode* findNode() override { return m_target.get(); }

    // The form's matrix gets the step into the page model's space, in which its bounds begin at the origin.
    void popState() override {
        const Rect bounds = m_form->getBounds(true, false);
        // Flips y as well as scaling. For bounds at (10, 20) sized 100 by 50, the offsets are -10
        // and 70 units' worth, which takes the top left corner (10, 70) to the origin.
        Matrix toUnits{pointsToPageUnits, 0, 0, -pointsToPageUnits, 0, 0};
        if (!bounds.isEmpty()) {
            toUnits.e = -bounds.x * pointsToPageUnits;
            toUnits.f = (bounds.y + bounds.height) * pointsToPageUnits;
        }
        m_form->setMatrix(concat(m_form->getMatrix(), toUnits));
        m_instance.getPage()->appendChild(m_form);
    }

    const rip::pdf_stream& stream; // the engine holds it while it runs

private:
    bool readNumbers(rip::ps_value key, std::span<float> numbers) const {
        return rip::pdf_get_numbers(m_device.getEngineContext(), m_device.getPdfDocument(),
                                    rip::ps_dict_get(m_dictionary, key), numbers);
    }
    Rect readBox() const {
        float corners[4];
        if (!readNumbers("BBox"_n, corners))
            return emptyRect;
        // The corners may come in any order: [100 50 0 0] gives a box at the origin, 100 wide and
        // 50 high.
        const auto [left, right] = std::minmax<double>({corners[0], corners[2]});
        const auto [bottom, top] = std::minmax<double>({corners[1], corners[3]});
        return {left, bottom, right - left, top - bottom};
    }
    rip::ps_holder getEntry(const rip::ps_dict* dictionary, rip::ps_value key) const {
        return rip::ps_holder(m_device.getEngineContext(), m_device.getEntry(dictionary, key));
    }

    // Each call nests one level deeper, so the order of calls in the constructor is the order of
    // nesting: layer, transparency group, then the group that undoes the placement.
    void open(const shared_ptr<IDOMNode>& node) {
        m_target->appendChild(node);
        m_target = node;
    }
    void openLayer() {
        const auto layers = m_device.makeOptionalContentDetails(rip::ps_dict_get(m_dictionary, "OC"_n));
        if (!layers)
            return;
        const shared_ptr<IDOMGroup> group = IDOMGroup::create(m_device.getClassFactory());
        group->setOptionalContentDetails(layers);
        open(group);
    }
    void openGroup() {
        const rip::ps_holder value = getEntry(m_dictionary, "Group"_n);
        if (!rip::ps_is_dict(value.get()))
            return;
        // Points into what value holds, so value has to stay in scope until the last entry is
        // read.
        const auto* attributes = value.get().as<rip::ps_dict>();
        const bool isolated = getEntry(attributes, "I"_n).get().is_true();
        const shared_ptr<IDOMTransparencyGroup> group =
            IDOMTransparencyGroup::create(m_device.getClassFactory(), Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                          nullptr, isolated, getEntry(attributes, "K"_n).get().is_true());
        attempt([&] { // Without a sound space, it blends in that of the page.
            const rip::ps_holder given = getEntry(attributes, "CS"_n);
            // A group that isn't isolated blends in the space of its parent, so its own entry is
            // ignored.
            if (!isolated || given.get().is_null())
                return;
            if (const auto space = m_device.getColourSpace(given.get()); m_device.canBlendIn(space))
                group->setColorSpace(space);
        });
        open(group);
    }

    // The order of these fields matters: readBox() runs while m_form is initialised and needs
    // m_device and m_dictionary already set.
    CDomDevice& m_device;
    const rip::ps_dict* const m_dictionary;
    const shared_ptr<IDOMForm> m_form;
    shared_ptr<IDOMNode> m_target;
};

} // namespace

bool CDomDvInstance::beginAnnotation(rip::appearance_request& request) {
    const CPDFReference number{uint32_t(request.stream->number), uint32_t(request.stream->generation)};
    // Erasing doubles as the lookup, so a second request for the same stream is refused unless it
    // is wanted anew. Without a page the entry stays in the set.
    if (!m_page || !m_device->getHost().wantedAppearances.erase(number))
        return false;
    // The state must be on the stack before the content begins, and its constructor also fills in
    // the request's placement.
    m_states.push_back(std::make_unique<CDomDvAnnotationState>(*this, request));
    beginFormContent(*request.stream, true);
    return true;
}

void CDomDvInstance::endAnnotation() {
    const auto isAnnotation = [](const auto& state) { return state->getStateKind() == eStateAnnotation; };
    const auto annotation = std::ranges::find_if(m_states, isAnnotation);
    if (annotation == m_states.end())
        throwError(errUndefined);
    // Comes before the popping, because the stream is reached through the state that the loop
    // removes.
    endFormContent(static_cast<CDomDvAnnotationState&>(**annotation).stream);
    // Also pops states left open above the annotation: if it is at index 2 of 5, three pops leave
    // 2. The index is taken once, as popping invalidates the iterator.
    for (const auto below = size_t(annotation - m_states.begin()); m_states.size() > below;)
        popState();
}

} // namespace DrunVexa
