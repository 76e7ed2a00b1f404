// For the tests of transforms: pages read from PDF text, and their pictures.
#pragma once

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/domtest.h"
#include "drunvexa/document.h"
#include "drunvexa/drunrender.h"

#include <string>
#include <vector>

namespace DrunVexa {

class TransformTest : public testing::Test {
protected:
    // A picture has 8 bits for each sample, and the samples of a pixel lie side by side.
    struct CPicture {
        uint32_t width = 0, height = 0, components = 0;
        std::vector<uint8_t> samples;

        std::vector<int> at(uint32_t x, uint32_t y) const;
        // Counts the pixels in which a sample differs from the other picture's by more than the tolerance.
        uint32_t countDifferences(const CPicture& other, int tolerance = 0) const;
    };

    // Opens a document with pages of 72 by 72 points that share their resources. The objects are numbered from 10.
    shared_ptr<IDocument> openPDF(const std::vector<std::string>& contents, const std::string& resources = "",
                                  const std::vector<std::string>& objects = {}, const std::string& pageEntries = "",
                                  const std::string& catalogEntries = "");
    static std::string stream(const std::string& entries, const std::string& data);
    // Opens two pages with the same content, which has paint in every place that the page model offers: forms,
    // patterns, shadings, images, stencils, soft masks, Type 3 glyphs, and text that is filled, stroked and used as a
    // clip.
    shared_ptr<IDocument> openVariedPDF();

    // Renders in DeviceRGB unless a space is given. One unit of the page becomes `scale` pixels.
    CPicture render(const shared_ptr<DIZ::IDOMFixedPage>& page, double scale = 1,
                    const shared_ptr<DIZ::IDOMColorSpace>& space = nullptr);
    static uint64_t hashOf(const shared_ptr<DIZ::IDOMNode>& node);
    static bool contains(const shared_ptr<DIZ::IDOMNode>& tree, DIZ::eDOMNodeType type);

    shared_ptr<DIZ::IDOMBrush> solid(float red, float green, float blue, float opacity = 1);
    shared_ptr<DIZ::IDOMPathNode> rectangle(const DIZ::Rect& rect, const shared_ptr<DIZ::IDOMBrush>& fill);

    const shared_ptr<IDrunVexa> root = IDrunVexa::create();
    DIZ::IEDLClassFactory* const factory = root.get();

private:
    shared_ptr<IDrunRenderer> m_renderer;
};

} // namespace DrunVexa
