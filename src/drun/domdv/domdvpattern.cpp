// Patterns and shadings as brushes.
#include "drun/domdv/domdvpattern.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/domhashing.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/pdf/document.h"
#include "rip/patterns/shading.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::operator""_n;

// ----- painting with one

void CDomDvInstance::setPattern(const rip::pattern_record* pattern) {
    // Without colours only the covered area matters. Anything but a shading clears the stencil, so
    // that one from an earlier pattern can't cut later fills.
    if (ignoresColours()) {
        m_shadingOfStencil = pattern && pattern->shading ? makeStencil(*pattern) : nullptr;
        return;
    }
    // A mesh without content still shows its background, which is then a plain colour. Without a
    // background it paints nothing, as does a missing pattern or one that has shrunk to nothing;
    // m_brush then keeps its old value and m_paintsNothing tells the difference.
    const bool isEmpty = pattern && pattern->shading && is_empty_mesh(*pattern->shading);
    if (isEmpty && pattern->shading->has_background)
        return setColour(pattern->shading->colour);
    const shared_ptr<IDOMBrush> brush = pattern && !isEmpty ? makePatternBrush(*pattern) : nullptr;
    m_paintsNothing = !brush;
    if (brush)
        m_brush = brush;
}

// Returns null if the pattern has shrunk to nothing.
shared_ptr<IDOMBrush> CDomDvInstance::makePatternBrush(const rip::pattern_record& pattern) const {
    shared_ptr<IDOMTransformableBrush> brush;
    Matrix transform = toMatrix(pattern.matrix);
    if (pattern.pattern_type == 1) {
        // The cell's brush was made by beginCell and has the exact matrix, so its transform
        // replaces that of the pattern record.
        if (pattern.tiling && pattern.tiling->cell)
            brush = dynamicCast<IDOMTransformableBrush>(getCaptured(*pattern.tiling->cell));
        if (!brush)
            throwError(errUndefined);
        transform = brush->getTransform();
    } else {
        brush = m_device->getShadingBrush(pattern);
        // Null means that the colours of the shading can't be converted. The loss has been
        // reported by then, and the mark gets a medium grey instead of failing.
        if (!brush) {
            const float grey = 0.5F;
            return IDOMSolidColorBrush::createFromValues(m_factory, m_device->getSpaceOfComponents(1), 1, &grey);
        }
    }
    // From what the pattern was made relative to, through device space, to the marks.
    transform = concat(concat(transform, toMatrix(pattern.base)), m_inverseDefaultMatrix);
    // A determinant of 0, as from a horizontal scale of 0, flattens the pattern to a line or a
    // point. setPattern takes the null as painting nothing.
    if (!(transform.determinant() != 0))
        return nullptr;
    return m_device->placePattern(brush, transform, pattern);
}

// Pages have thousands of marks in one pattern, and what works on them knows a brush by its address.
shared_ptr<IDOMBrush> CDomDevice::placePattern(const shared_ptr<IDOMTransformableBrush>& source,
                                               const Matrix& transform, const rip::pattern_record& pattern) {
    // An uncoloured cell takes its colour from the current graphics state. The pattern flag is
    // removed from a local copy, so that getBrush sees a plain colour and the state stays as it
    // is.
    shared_ptr<IDOMColor> colour;
    if (pattern.pattern_type == 1 && pattern.tiling->paint_type == 2) {
        rip::colour_record plain = m_context->gs->colour; // borrowed
        plain.flags &= ~uint32_t{rip::cspace_pattern};
        colour = getBrush(plain)->getColor();
    }
    // The same source, transform and colour give the same brush again. A colour that can't be
    // hashed makes the key useless, and then each call makes a new brush.
    uint64_t key = 0;
    hashValue(source.get(), key);
    hashMatrix(transform, key);
    const bool isKnowable = hashOptional(colour, key);
    if (const CPlacedPattern known = isKnowable ? m_placedPatterns.get(key) : CPlacedPattern(); known.brush)
        return known.brush;
    // The source is shared by all placements of the pattern, so transform and colour are set on a
    // copy. Setting them on the source would move or recolour marks that were placed before.
    const shared_ptr<IDOMTransformableBrush> brush = cloneObject(*source, m_factory);
    brush->setTransform(transform);
    if (colour)
        dynamicCast<IDOMTilingPatternBrush>(brush)->setPatternColor(colour);
    // The entry holds the source as well, because the key contains its address: if the source were
    // freed, another brush could get that address and be taken for it.
    if (isKnowable)
        m_placedPatterns.insert(key, {source, brush});
    return brush;
}

// What `sh` covers counts even where its colours don't.
shared_ptr<IDOMBrush> CDomDvInstance::makeStencil(const rip::pattern_record& shading) const {
    // An empty mesh or a flattened matrix gives a brush that paints nothing, not a null pointer,
    // since null in m_shadingOfStencil means that there is no shading at all.
    const shared_ptr<IDOMBrush> brush = is_empty_mesh(*shading.shading) ? nullptr : makePatternBrush(shading);
    return brush ? brush : shared_ptr<IDOMBrush>(IDOMNullBrush::create(m_factory));
}

// A fill without colour gets a mask that is opaque where the shading paints.
shared_ptr<IDOMNode> CDomDvInstance::cutToShading(const shared_ptr<IDOMPathNode>& fill,
                                                  const shared_ptr<IDOMBrush>& shading) const {
    // The shading is painted into the same geometry as the fill, and only the alpha of that group
    // is used as the mask. Where the shading leaves a gap, the fill is hidden; its colours have no
    // effect.
    const shared_ptr<IDOMTransparencyGroup> painted = createPlainGroup(false), result = createPlainGroup(false);
    painted->appendChild(IDOMPathNode::create(m_factory, fill->getGeometry(), shading));
    result->setOpacityMask(IDOMSoftMaskBrush::create(m_factory, painted, IDOMSoftMaskBrush::eAlpha));
    result->appendChild(fill);
    return result;
}

// ----- the cells of tiling patterns

shared_ptr<CDomPatternDvInstance> CDomPatternDvInstance::create(const shared_ptr<CDomDevice>& device) {
    shared_ptr<CDomPatternDvInstance> instance = new CRCObjectSingle<CDomPatternDvInstance>(device);
    const rip::gstate& gs = *device->getEngineContext()->gs;
    // A matrix without an inverse isn't taken over, because marks and patterns are brought from
    // device space to the cell by the inverse.
    if (gs.ctm_inv_det != 0)
        instance->setDefaultMatrix(gs.ctm);
    instance->m_root = IDOMGroup::create(instance->m_factory);
    instance->m_states.push_back(std::make_unique<CDomDvGState>(*instance, gs));
    instance->setBlack();
    return instance;
}

// Makes the brush around m_root before the cell is complete; takeRecording measures what was drawn
// there and hands the brush over.
void CDomPatternDvInstance::beginCell(const rip::pattern_record& pattern) {
    if (pattern.pattern_type != 1 || !pattern.tiling)
        throwError(errBadArguments);
    const rip::tiling_data& tiling = *pattern.tiling;
    // The engine draws the cell in whole pixels; the brush keeps the exact matrix. The state around the recording has
    // the matrix under which the pattern was made.
    const rip::gstate* outer = m_context->gs;
    while (outer && outer->kind != rip::saved_kind::recording)
        outer = outer->saved;
    Matrix base, transform = toMatrix(pattern.matrix);
    // invertMatrix leaves the inverse of the pattern base in `base`. It is taken out here because
    // makePatternBrush multiplies by the base again. If no recording is found or the base has no
    // inverse, the matrix of the pattern record is used.
    if (outer && outer->saved && invertMatrix(toMatrix(m_context->graphics->pattern_base), base))
        transform = concat(concat(toMatrix(tiling.matrix), toMatrix(outer->saved->ctm)), base);
    const float(&box)[4] = pattern.bbox;
    // The box comes as two corners and is passed as corner and size: 10 20 110 70 becomes 10, 20,
    // 100, 50. The differences are computed in double to keep them exact for large corners.
    m_cell = IDOMTilingPatternBrush::create(
        m_factory, m_root, {box[0], box[1], double(box[2]) - box[0], double(box[3]) - box[1]},
        IDOMTilingPatternBrush::ePaintType(tiling.paint_type), nullptr, tiling.x_step, tiling.y_step,
        IDOMTilingPatternBrush::eTilingType(tiling.tiling_type), transform);
    if (tiling.paint_type == IDOMTilingPatternBrush::eUncolored)
        ignoreColours(); // The cell gets its colour where it is painted.
}

// Each point is painted by as many tiles as the box is larger than the steps. Some writers give a box without bounds
// for a small drawing, which is cut to a step around it; and steps that are damaged are widened.
void CDomPatternDvInstance::limitOverlap() {
    constexpr float harmless = 16, most = 1000; // boxes in steps
    CDOMBox box = m_cell->getBBox();
    float xStep, yStep;
    m_cell->getStep(xStep, yStep);
    // One direction over the limit is enough to go on, and then both are treated. Steps may be
    // negative, so their size is compared.
    if (box.urx - box.llx <= harmless * std::abs(xStep) && box.ury - box.lly <= harmless * std::abs(yStep))
        return;
    const Rect drawn = m_root->getBounds(true, true);
    if (!(drawn.width >= 0 && drawn.height >= 0))
        return;
    // With a step of 10 and a drawing from 0 to 100, a huge box is cut to -10 to 110 and the step
    // stays. With a step of 0.001 the box becomes about 100 long and the step grows to about 0.1,
    // a thousandth of it. The sign of the step is kept. If box and drawing don't meet, nothing
    // changes.
    const auto limit = [](double& low, double& high, float& step, double from, double length) {
        const double first = std::max(low, from - std::abs(step));
        const double last = std::min(high, from + length + std::abs(step));
        if (first >= last)
            return;
        low = first;
        high = last;
        step = std::copysign(std::max(std::abs(step), float(last - first) / most), step);
    };
    limit(box.llx, box.urx, xStep, drawn.x, drawn.width);
    limit(box.lly, box.ury, yStep, drawn.y, drawn.height);
    m_cell->setBBox(box);
    m_cell->setStep(xStep, yStep);
}

rip::rip_status CDomPatternDvInstance::takeRecording(rip::display_list*& list) {
    // Text that is still pending must reach m_root first, or limitOverlap would measure the
    // drawing without it.
    flushText();
    constexpr uint64_t bytesPerCell = 10000; // with the state that the engine keeps for it
    keepForPage(m_context, bytesPerCell);
    if (m_cell)
        limitOverlap();
    // The paint function of the recording draws nothing and reports success, as the cell is
    // painted through its brush.
    return makeRecording(
        m_cell,
        [](rip::rip_context*, rip::display_list*, const rip::line_state*, rip::line_state*,
           decltype(rip::dev_class::paint_object), rip::dev_node*) { return rip::rip_status::handled; },
        list);
}

// ----- shadings

namespace {

// Builds one shading brush from two sources: type, colours, background and mesh data come from the
// engine's record, the other entries from the dictionary. It keeps references to the record, so it
// must not outlive the pattern. The caller must have checked that the pattern has a shading.
class CShadingReader {
public:
    CShadingReader(CDomDevice& device, const rip::pattern_record& pattern)
        : m_device(device), m_factory(device.getClassFactory()), m_record(*pattern.shading),
          m_held(device.getEngineContext(), device.getEntry(pattern.dictionary, "Shading"_n)),
          m_shading(rip::pdf_dict_of(m_held.get())), m_matrix(toMatrix(pattern.matrix)) {
        if (!m_shading)
            throwError(errBadArguments);
    }

    shared_ptr<IDOMTransformableBrush> read() {
        switch (m_record.type) {
        case 1:
            return readFunctionBased();
        case 2:
            return readAxial();
        case 3:
            return readRadial();
        default:
            return readMesh();
        }
    }

private:
    // A missing entry gives an empty list, so callers can keep their defaults; a wrong number of
    // values is an error.
    std::vector<float> getNumbers(rip::ps_value key, uint32_t count) {
        const ps_holder value(m_device.getEngineContext(), m_device.getEntry(m_shading, key));
        if (value.get().is_null())
            return {};
        const CEDLVector<float> numbers = m_device.getFloatArray(value.get());
        if (numbers.size() != count)
            throwError(errBadArguments);
        return {numbers.begin(), numbers.end()};
    }
    int32_t getInt(rip::ps_value key) {
        const ps_holder value(m_device.getEngineContext(), m_device.getEntry(m_shading, key));
        int32_t number = 0;
        return rip::ps_get_int(value.get(), &number) ? number : 0;
    }
    shared_ptr<IDOMFunction> getFunction() {
        const ps_holder value(m_device.getEngineContext(), m_device.getEntry(m_shading, "Function"_n));
        return value.get().is_null() ? nullptr : m_device.getDomFunctions(value.get());
    }
    // Without an array of two entries both flags keep the values they had. An entry other than
    // true counts as false.
    void getExtend(bool& start, bool& end) {
        const ps_holder value(m_device.getEngineContext(), m_device.getEntry(m_shading, "Extend"_n));
        if (!rip::ps_is_array(value.get()) || value.get().as<rip::ps_array>()->length != 2)
            return;
        start = value.get().as<rip::ps_array>()->items[0].is_true();
        end = value.get().as<rip::ps_array>()->items[1].is_true();
    }

    // A space that can't be converted gives errUnsupported, which getShadingBrush reports as a loss.
    shared_ptr<IDOMColorSpace> getColourSpace() {
        try {
            return m_device.getColourSpaceForColour(m_record.start_colour);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errBadColorSpace)
                throw;
        }
        throwError(errUnsupported);
    }

    // Has to run before the rest of a reader, as readMesh needs the colour space to know how many
    // numbers to expect.
    void fillCommon(CDOMShadingData& data) {
        data.shadingType = m_record.type;
        if (const std::vector<float> box = getNumbers("BBox"_n, 4); !box.empty()) {
            data.boundingBox = {box[0], box[1], box[2], box[3]};
            data.hasBoundingBox = true;
        }
        data.antiAlias = m_record.anti_alias;
        data.colorSpace = getColourSpace();
        if (m_record.has_background)
            data.background = m_device.getBrush(m_record.colour)->getColor();
        data.transform = m_matrix;
    }

    shared_ptr<IDOMTransformableBrush> readFunctionBased() {
        IDOMShadingPatternType1Brush::Data data;
        fillCommon(data);
        if (const std::vector<float> domain = getNumbers("Domain"_n, 4); !domain.empty())
            std::copy_n(domain.begin(), 4, data.domain);
        // This matrix maps the function's domain into the space of the shading; the pattern's own
        // matrix is already in data.transform.
        if (const std::vector<float> m = getNumbers("Matrix"_n, 6); !m.empty())
            data.shadingMatrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
        data.function = getFunction();
        if (!data.function || data.function->getNumInputs() != 2)
            throwError(errBadBrush, "Invalid number of function inputs for a Type 1 Shading");
        return createFromRecord<IDOMTransformableBrush>(m_factory, classid::CDOMShadingPatternType1Brush, data);
    }

    // Reads what axial and radial shadings share and returns the coordinates, 4 or 6, for the
    // caller to distribute. Unlike Domain, they have no default, so their absence is an error.
    template<class Data> std::vector<float> readGradient(Data& data, uint32_t coordinates) {
        fillCommon(data);
        const std::vector<float> coords = getNumbers("Coords"_n, coordinates);
        if (coords.empty())
            throwError(errBadArguments);
        if (const std::vector<float> domain = getNumbers("Domain"_n, 2); !domain.empty())
            std::copy_n(domain.begin(), 2, data.domain);
        getExtend(data.extendStart, data.extendEnd);
        data.function = getFunction();
        return coords;
    }

    shared_ptr<IDOMTransformableBrush> readAxial() {
        IDOMShadingPatternType2Brush::Data data;
        const std::vector<float> coords = readGradient(data, 4);
        data.startPoint = {coords[0], coords[1]};
        data.endPoint = {coords[2], coords[3]};
        return createFromRecord<IDOMTransformableBrush>(m_factory, classid::CDOMShadingPatternType2Brush, data);
    }

    shared_ptr<IDOMTransformableBrush> readRadial() {
        IDOMShadingPatternType3Brush::Data data;
        const std::vector<float> coords = readGradient(data, 6);
        // Each circle is a centre and a radius: 50 50 0 50 50 40 grows from a point to a radius of
        // 40 around it.
        data.startCenter = {coords[0], coords[1]};
        data.startRadius = coords[2];
        data.endCenter = {coords[3], coords[4]};
        data.endRadius = coords[5];
        return createFromRecord<IDOMTransformableBrush>(m_factory, classid::CDOMShadingPatternType3Brush, data);
    }

    shared_ptr<IDOMTransformableBrush> readMesh() {
        IDOMShadingPatternType4567Brush::Data data;
        fillCommon(data);
        // The engine keeps only what is sound of the data.
        const std::span<const uint8_t> bytes = m_record.data->bytes;
        if (bytes.empty())
            throwError(errUndefined);
        data.dataSource = IPDFString::create(CEDLString(bytes.begin(), bytes.end()));
        data.bitsPerCoordinate = uint8_t(getInt("BitsPerCoordinate"_n));
        data.bitsPerComponent = uint8_t(getInt("BitsPerComponent"_n));
        data.bitsPerFlag = uint8_t(getInt("BitsPerFlag"_n));
        data.function = getFunction();
        if (m_record.type == 5)
            data.verticesPerRow = getInt("VerticesPerRow"_n);
        // Two ranges for x and y, then one for each component, or a single one if a function makes
        // the colours. Three components take 4 + 6 = 10 numbers, a function 4 + 2 = 6. So the
        // function must be read first.
        for (float end : getNumbers("Decode"_n, 4 + 2 * (data.function ? 1u : data.colorSpace->getNumComponents())))
            data.decode.push_back(end);
        return createFromRecord<IDOMTransformableBrush>(m_factory, classid::CDOMShadingPatternType4567Brush, data);
    }

    CDomDevice& m_device;
    IEDLClassFactory* const m_factory;
    const rip::shading_record& m_record;
    // Must be declared before m_shading, which points into the dictionary held here and is
    // initialised from it.
    const ps_holder m_held;
    const rip::ps_dict* const m_shading;
    const Matrix m_matrix;
};

} // namespace

// Returns one brush for each pattern id, not yet placed; placePattern copies it. Null means
// unsupported colours and isn't stored, so the next use tries again and reports again.
shared_ptr<IDOMTransformableBrush> CDomDevice::getShadingBrush(const rip::pattern_record& pattern) {
    shared_ptr<IDOMTransformableBrush> brush = m_shadings.get(pattern.id);
    if (brush)
        return brush;
    if (!pattern.shading || pattern.shading->type < 1 || pattern.shading->type > 7)
        throwError(errUndefined);
    // Each use of the operator `sh` makes a shading of its own.
    constexpr uint64_t bytesPerShading = 800;
    // Only a new shading is counted, and outside the try block. Mesh data counts twice: 1000 bytes
    // of it make 2800.
    keepForPage(m_context, bytesPerShading + (pattern.shading->data ? 2 * pattern.shading->data->bytes.size() : 0));
    try {
        brush = CShadingReader(*this, pattern).read();
        m_shadings.insert(pattern.id, brush);
    } catch (const IEDLError& error) {
        if (error.getErrorCode() != errUnsupported)
            throw;
        reportLoss({"Shadings have colours that can't be converted; they were drawn in gray", nullptr});
    }
    return brush;
}

} // namespace DrunVexa
