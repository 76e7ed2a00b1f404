/*
 * Keeps a shape as a resolution and a reference to an area of bands and spans, and converts it to
 * other forms. Both create functions end in a device rectangle, from which the first area is made.
 * Operations check the other shape, compute a new area and put it in place of the old one, while
 * readers go on with the area they fetched. The conversions walk the bands: an entry's y is the
 * top of its band and the next entry's y the bottom, so the last entry only ends the one before.
 */
#include "dom/geometry/domshape.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometrybuilder.h"
#include "dom/resources/domimage.h"
#include "dom/domregister.h"

#include "common/libpack/imagecodec.h"
#include "common/support/drunshapes.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/isession.h"
#include "controller/streams/streamclasses.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMShape::Data, Data);

// Each operation holds the lock only to read or replace the area, which itself never changes.
class CDOMShape : public IDOMShape {
public:
    const CClassID& getClassID() const override { return classid::CDOMShape; }
    // A shape that was created without a record has no area at all, which differs from an area
    // without pixels: isEmpty is true for both, but require and getSpans throw for the first.
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        std::lock_guard lock(m_lock);
        m_data = *record;
        return true;
    }
    // The record is copied under the lock and cloned without it. Both shapes then refer to the
    // same area, and a later operation on one replaces only its own reference.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        Data data;
        {
            std::lock_guard lock(m_lock);
            data = m_data;
        }
        return cloneFromRecord(getClassID(), data, copy, factory);
    }
    // The number of bands goes in first, so that it is fixed where the bytes of the bands end and
    // those of the spans begin.
    bool hash(uint64_t& state) override {
        DrunShapePtr shape = getSpans();
        hashBytes("IDOMShape", 9, state);
        hashValue(uint64_t(shape->bands.size()), state);
        hashBytes(shape->bands.data(), uint32_t(shape->bands.size() * sizeof(DrunShape::Band)), state);
        hashBytes(shape->xs.data(), uint32_t(shape->xs.size() * sizeof(int32_t)), state);
        return true;
    }

    shared_ptr<IDOMImage> createImage(const shared_ptr<ISession>& session, bool useTempStore) override;
    shared_ptr<IDOMPathGeometry> getPathGeometry(IEDLClassFactory* factory) override;

    Rect getBounds() const override {
        CDOMIntRect bounds = getDeviceBounds();
        return {double(bounds.x), double(bounds.y), double(bounds.width), double(bounds.height)};
    }
    // An empty area gives a size of -1 by -1, not 0 by 0, and a missing one throws errUndefined.
    CDOMIntRect getDeviceBounds() const override {
        DrunShapePtr shape = require();
        return shape->isEmpty() ? CDOMIntRect{0, 0, -1, -1}
                                : CDOMIntRect{shape->x0, shape->y0, shape->x1 - shape->x0, shape->y1 - shape->y0};
    }
    float getResolution() const override { return m_data.resolution; }
    bool isEmpty() const override {
        DrunShapePtr shape = get();
        return !shape || shape->isEmpty();
    }
    bool isRectangle() const override {
        DrunShapePtr shape = get();
        return shape && (shape->isEmpty() || shape->isRectangle());
    }

    bool equals(const shared_ptr<IDOMShape>& other) const override { return compare(other, dizShapeEquals); }
    bool intersects(const shared_ptr<IDOMShape>& other) const override { return compare(other, dizShapeIntersects); }
    bool contains(const shared_ptr<IDOMShape>& other) const override { return compare(other, dizShapeContains); }
    void unionWith(const shared_ptr<IDOMShape>& other) override { combine(other, dizShapeUnion); }
    void intersectWith(const shared_ptr<IDOMShape>& other) override { combine(other, dizShapeIntersect); }
    void subtract(const shared_ptr<IDOMShape>& other) override { combine(other, dizShapeSubtract); }
    void offset(int32_t dx, int32_t dy) override {
        replace([&](const DrunShapePtr& shape) { return dizShapeOffset(shape, dx, dy); });
    }

    shared_ptr<const DrunShape> getSpans() const override {
        DrunShapePtr shape = get();
        if (!shape)
            throwError(errGeneral, "Internal Error: IDOMShape missing internal shape details");
        return shape;
    }

private:
    DrunShapePtr get() const {
        std::lock_guard lock(m_lock);
        return m_data.shape;
    }
    DrunShapePtr require() const {
        DrunShapePtr shape = get();
        if (!shape)
            throwError(errUndefined, "Object has no shape!");
        return shape;
    }
    static DrunShapePtr areaOf(const shared_ptr<IDOMShape>& shape) {
        auto* own = dynamic_cast<CDOMShape*>(shape.get());
        if (!own)
            throwError(errBadArguments, "Passed object not a DOMShape!");
        return own->get();
    }

    // A null shape, another resolution or a missing area on either side gives false, not an error.
    // At the same resolution, an object of another class throws errBadArguments in areaOf.
    template<class F> bool compare(const shared_ptr<IDOMShape>& other, F test) const {
        DrunShapePtr shape = get();
        if (!other || other->getResolution() != getResolution() || !shape)
            return false;
        DrunShapePtr area = areaOf(other);
        return area && test(*shape, *area);
    }
    // The other area is fetched before this shape is locked, so a shape can be combined with
    // itself. Calling require early means that a missing area here is reported ahead of one
    // missing in the argument.
    template<class F> void combine(const shared_ptr<IDOMShape>& other, F operation) {
        if (!other)
            throwError(errBadArguments, "No object passed!");
        if (other->getResolution() != getResolution())
            throwError(errBadArguments, "Incompatible resolution!");
        require();
        DrunShapePtr area = areaOf(other);
        if (!area)
            throwError(errBadArguments, "Passed object has no shape!");
        replace([&](const DrunShapePtr& shape) { return operation(shape, area); });
    }
    // Reading, changing and storing happen under one lock, so that of two threads changing the
    // shape neither loses the other's result. If change throws, the old area stays.
    template<class F> void replace(F change) {
        std::lock_guard lock(m_lock);
        if (!m_data.shape)
            throwError(errUndefined, "Object has no shape!");
        m_data.shape = change(m_data.shape);
    }

    mutable CEDLSmallLock m_lock;
    Data m_data;
};

shared_ptr<IDOMPathGeometry> CDOMShape::getPathGeometry(IEDLClassFactory* factory) {
    if (!factory)
        throwError(errBadArguments);
    DrunShapePtr shape = get();
    if (!shape || shape->isEmpty())
        return IDOMPathGeometry::create(factory, {});
    // One pixel measures this many page units.
    double unit = 96 / m_data.resolution;
    shared_ptr<IDOMPathGeometryBuilder> builder = IDOMPathGeometryBuilder::create();
    // Each span of each band becomes a closed rectangle of its own, and a hole is just a place
    // without one. All run the same way round, so under the nonzero rule none can cancel another.
    for (size_t band = 0; band + 1 < shape->bands.size(); ++band) {
        double top = shape->bands[band].y * unit, bottom = shape->bands[band + 1].y * unit;
        std::span<const int32_t> xs = shape->spans(band);
        for (size_t i = 0; i + 1 < xs.size(); i += 2) {
            double left = xs[i] * unit, right = xs[i + 1] * unit;
            builder->moveTo({left, top}, true);
            builder->lineTo({right, top}, true, true);
            builder->lineTo({right, bottom}, true, true);
            builder->lineTo({left, bottom}, true, true);
            builder->close(true);
        }
    }
    return builder->createGeometry(factory, eFillNonZero);
}

shared_ptr<IDOMImage> CDOMShape::createImage(const shared_ptr<ISession>& session, bool useTempStore) {
    DrunShapePtr shape = getSpans();
    if (!session)
        throwError(errBadArguments);
    IEDLClassFactory* factory = session->getFactory();
    auto gray = dynamicCast<IDOMColorSpace>(factory->getSingleton(classid::CDOMColorSpaceDeviceGray));
    shared_ptr<IRAInputOutputStream> memory;
    if (!useTempStore) {
        CIORAMemoryStreamClassParams params;
        memory = makeStream<IRAInputOutputStream>(factory, params);
        if (!memory)
            throwError(errOutOfMemory, "Could not create memory stream for image!");
    }
    shared_ptr<IImageFrameWriter> writer;
    uint32_t width = uint32_t(shape->x1 - shape->x0), height = uint32_t(shape->y1 - shape->y0);
    shared_ptr<IDOMImage> image = IDOMRawImage::create(factory, writer, gray, width, height, 1, m_data.resolution,
                                                       m_data.resolution, eECNone, memory, memory);
    std::vector<uint8_t> row(writer->getRowBytes());
    for (size_t band = 0; band + 1 < shape->bands.size(); ++band) {
        // The row starts white, and covered bits are cleared. It is built once for each band,
        // whose scan lines are all alike.
        std::ranges::fill(row, 0xff);
        std::span<const int32_t> xs = shape->spans(band);
        for (size_t i = 0; i + 1 < xs.size(); i += 2) {
            // Columns count from the left edge of the bounds, and a byte's highest bit is its
            // leftmost pixel. For a span from 6 to 9, first is 0x03 and last is 0x80, so the two
            // low bits of byte 0 and the top bit of byte 1 are cleared.
            uint32_t begin = uint32_t(xs[i] - shape->x0), end = uint32_t(xs[i + 1] - shape->x0);
            uint8_t first = uint8_t(0xff >> begin % 8), last = uint8_t(~(0xff >> end % 8)); // covered bits
            // Within one byte only the bits in both masks are covered: from 3 to 6 that is 0x1f &
            // 0xfc = 0x1c, which turns a white byte into 0xe3.
            if (begin / 8 == end / 8) {
                row[begin / 8] &= uint8_t(~(first & last));
                continue;
            }
            row[begin / 8] &= uint8_t(~first);
            std::fill(row.begin() + begin / 8 + 1, row.begin() + end / 8, 0);
            // If the span ends on a byte boundary, last is 0 and byte end / 8 has none of its
            // pixels. In a row of 16 pixels that would be byte 2, which may lie past the end.
            if (last)
                row[end / 8] &= uint8_t(~last);
        }
        for (int32_t y = shape->bands[band].y; y < shape->bands[band + 1].y; ++y)
            writer->writeScanLine(row.data(), row.size());
    }
    writer->flush();
    return image;
}

shared_ptr<IDOMShape> IDOMShape::create(IEDLClassFactory* factory, const Rect& rect, float resolution) {
    CDOMIntRect device{0, 0, -1, -1};
    if (!rect.isEmpty()) {
        // The value is clamped as a double, because casting one outside the integer's range is
        // undefined. The 64-bit result keeps the subtractions below from overflowing.
        auto pixel = [scale = resolution / 96.0](double value, double (*round)(double)) {
            return int64_t(std::clamp(round(value * scale), double(INT32_MIN), double(INT32_MAX)));
        };
        // Left and top are rounded down, right and bottom up. At 96 pixels per inch, x = 0.5 with
        // width 1 runs from floor(0.5) = 0 to ceil(1.5) = 2.
        int64_t left = pixel(rect.x, std::floor), top = pixel(rect.y, std::floor);
        // However thin the rectangle is, it covers a pixel.
        int64_t width = std::max<int64_t>(pixel(rect.x + rect.width, std::ceil) - left, 1);
        int64_t height = std::max<int64_t>(pixel(rect.y + rect.height, std::ceil) - top, 1);
        // Clamped edges can be up to 2^32 - 1 apart, more than int32_t holds, so the size is
        // capped.
        device = {int32_t(left), int32_t(top), int32_t(std::min<int64_t>(width, INT32_MAX)),
                  int32_t(std::min<int64_t>(height, INT32_MAX))};
    }
    return create(factory, device, resolution);
}

shared_ptr<IDOMShape> IDOMShape::create(IEDLClassFactory* factory, const CDOMIntRect& rect, float resolution) {
    if (!factory)
        throwError(errBadArguments);
    // The sum is made in 64 bits and capped: a start of 2147483640 with size 100 ends at
    // 2147483647 instead of overflowing. A size of -1 puts the end before the start, which gives
    // an empty area.
    auto end = [](int32_t start, int32_t size) { return int32_t(std::min<int64_t>(int64_t(start) + size, INT32_MAX)); };
    Data data;
    data.resolution = resolution;
    data.shape = dizShapeFromRect(rect.x, rect.y, end(rect.x, rect.width), end(rect.y, rect.height));
    return createFromRecord<IDOMShape>(factory, classid::CDOMShape, data);
}

CDOMClasses shapeClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMShape, createClass<CDOMShape>}};
    return rows;
}

} // namespace DIZ
