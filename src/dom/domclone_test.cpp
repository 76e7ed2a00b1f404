// Caches go by hashes: a copy must hash as its original, and no two different things alike.
#include "dom/domclone.h"

#include "controller/streams/edlstream.h"
#include "dom/domhashing.h"
#include "dom/domtest.h"
#include "dom/geometry/domgeometry.h"
#include "dom/geometry/domshape.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"

#include <set>

namespace DIZ {
namespace {

using CloneTest = DOMTest;

uint64_t hashOfObject(IEDLObject& object) {
    uint64_t hash = 0;
    auto* const node = dynamic_cast<IDOMNode*>(&object);
    EXPECT_TRUE(node ? hashNode(*node, true, true, hash) : hashHashable(dynamic_cast<IDOMHashable&>(object), hash));
    return hash;
}

TEST_F(CloneTest, copiesHashAsTheirOriginalsAndOthersDoNot) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    const auto stream = [&] { return IInputStream::createFromMemory(factory, "abcdef", 6, true, false); };
    const auto image = IDOMPCLImage::create(factory, stream(), rgb, 8, 2, 1, 1, IDOMPCLImage::eUncompressed);
    const auto dot = IDOMPathNode::create(factory, IDOMPathGeometry::createEllipse(factory, {0, 0, 1, 1}),
                                          IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0)));

    std::vector<shared_ptr<IEDLObject>> objects{gray, rgb, IDOMColorSpaceDeviceCMY::create(factory), image};
    for (const uint8_t n : {uint8_t(1), uint8_t(2)}) {
        IDOMColorSpaceDeviceN::CColorantInfo ink;
        ink.name = "Ink" + std::to_string(n);
        ink.components = {0.5F};
        const auto inks = IDOMColorSpaceDeviceN::createFromColorantInfo(factory, {ink}, gray);
        const auto tiles = IDOMVisualBrush::create(factory, dot, {0, 0, 1, 1}, {0, 0, double(n), 1});
        objects.insert(
            objects.end(),
            {
                IDOMColorSpaceIndexed::createFromTable(factory, gray, {0, n}),
                IDOMColorSpaceLAB::create(factory, 1, 1, 1, 0, 0, 0, -n, n, -100, 100),
                inks,
                inks->getColorant(0),
                IDOMArcSegment::create(factory, true, {1, 1}, n, 1, 0, false, eSweepClockwise),
                IDOMPathGeometry::createFromAbbreviatedString(factory,
                                                              "M0,0 Q1,1 2,0 A1,1 0 0 0 4," + std::to_string(n)),
                IDOMShape::create(factory, Rect{0, 0, double(n), 1}, 96),
                IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, {0, 0, 9, 9}), tiles),
                IDOMPSDImage::create(factory, stream(), n),
                IDOMFilteredImage::create(factory, image, IDOMImageBleederFilter::create(factory, n)),
                IDOMFilteredImage::create(factory, image, IDOMImagePermuteFilter::create(factory, gray, {int8_t(n)})),
                IDOMFilteredImage::create(factory, image,
                                          IDOMImageDecodeFilter::create(factory, {0, 1, 0, 1, 0, float(n)})),
            });
    }

    std::set<uint64_t> hashes;
    for (const shared_ptr<IEDLObject>& object : objects) {
        SCOPED_TRACE(&object - objects.data());
        const uint64_t hash = hashOfObject(*object);
        EXPECT_EQ(hashOfObject(*cloneObject(*object, factory)), hash);
        EXPECT_TRUE(hashes.insert(hash).second);
    }
}

} // namespace
} // namespace DIZ
