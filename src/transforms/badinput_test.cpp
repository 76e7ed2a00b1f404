// Every transform against content that nests without end, and against an abort.
#include "transforms/transformtest.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/colour/complexcoloursimplifier.h"
#include "transforms/framework/customtransform.h"
#include "transforms/fonts/cffsanitiser.h"
#include "transforms/fonts/cidsplitter.h"
#include "transforms/fonts/fontprocessor.h"
#include "transforms/fonts/fontrenamer.h"
#include "transforms/fonts/glyphnamer.h"
#include "transforms/fonts/glyphrepeater.h"
#include "transforms/fonts/hintprocessor.h"
#include "transforms/fonts/notdefprocessor.h"
#include "transforms/fonts/originzeroer.h"
#include "transforms/formunpacker.h"
#include "transforms/images/imagedownsampler.h"
#include "transforms/images/imageencoder.h"
#include "transforms/images/imagemerger.h"
#include "transforms/scanners/linkscanner.h"
#include "transforms/scanners/markedcontentscanner.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/pagecropper.h"
#include "transforms/patternconverter.h"
#include "transforms/renderer/renderertransform.h"
#include "transforms/rop/ropflattener.h"
#include "transforms/softmaskconverter.h"
#include "transforms/strokertransform.h"
#include "transforms/type3unpacker.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// A fixture that runs the same content through a whole list of transforms. A new transform is
// covered by all tests here once it is added to `createAll`.
class BadInput : public TransformTest {
protected:
    using Node = shared_ptr<IDOMNode>;

    // Makes new transforms on each call, so no test gets one that an earlier error or abort has
    // left in some state. The names only serve to tell in a failure message which transform it
    // was.
    std::vector<std::pair<const char*, shared_ptr<ITransform>>> createAll() {
        const shared_ptr<IRendererTransform> flattener = IRendererTransform::create(root);
        // Without this the renderer would not be asked to flatten, and flattening is what makes it
        // look for transparency in the content.
        flattener->setFlattenTransparency(true);
        return {{"colour converter", IColorConverterTransform::create(root)},
                {"simplifier", IComplexColorSimplifierTransform::create(root)},
                {"custom", ICustomTransform::create(root, &m_identity)},
                {"sanitiser", ICFFSanitizerTransform::create(root)},
                {"splitter", ICFFCIDSplitterTransform::create(root)},
                {"font processor", IFontProcessorTransform::create(root)},
                {"renamer", IFontRenamerTransform::create(root)},
                {"namer", ITrueTypeGlyphNamerTransform::create(root)},
                {"repeater", IInvisibleTextUnicodeGlyphRepeater::create(root)},
                {"hints", ITrueTypeHintProcessorTransform::create(root, ITrueTypeHintProcessorTransform::eValidate)},
                {"notdef", CNotdefProcessor::create(root)},
                {"zeroer", IGlyphOriginZeroerTransform::create(root)},
                {"form unpacker", IFormUnpackerTransform::create(root)},
                {"downsampler", IImageDownsamplerTransform::create(root)},
                {"encoder", IImageEncoderTransform::create(root)},
                {"merger", IImageMergerTransform::create(root)},
                {"link scanner", ILinkScannerTransform::create(root)},
                {"marked content", IMarkedContentScanner::create(root, nullptr)},
                {"fixer", IOptionalContentFixerTransform::create(root)},
                {"cropper", IPageCropperTransform::create(root)},
                {"patterns", IPatternConverterTransform::create(root)},
                {"renderer", flattener},
                {"raster operations", IRopFlattenerTransform::create(root)},
                {"soft masks", ISoftMaskConverterTransform::create(root)},
                {"stroker", IStrokerTransform::create(root)},
                {"Type 3 unpacker", IType3UnpackerTransform::create(root)}};
    }

    // A transform that has no need to look inside may let the content pass.
    void expectErrorOrNoChange(const Node& content) {
        // Each transform gets a page of its own but the same content, since building it anew for
        // every one would take long with so many levels. Two results are right: the error for bad
        // nodes, or no error and the very same node still first on the page. Any other error
        // fails, and so does content that was replaced without one.
        for (const auto& [name, transform] : createAll()) {
            const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 10, 10);
            page->appendChild(content);
            bool changed = false;
            const auto error = errorOf([&] { transform->transform(page, changed); });
            EXPECT_TRUE(error == errNode || (!error && page->firstChild() == content.get())) << name << ": " << error;
            // The content has to leave this page before the next round appends it to another.
            page->extractChild(content);
        }
    }

    // Builds from the inside out: `wrap` gets what there is so far and returns the node around it.
    // The loop needs no deep stack, however many levels are asked for; with 0 levels the bare
    // rectangle comes back. That rectangle is half transparent, so a search for transparency finds
    // nothing until it gets to the innermost node.
    template<class F> Node nest(int levels, F&& wrap) {
        Node nested = rectangle({0, 0, 1, 1}, solid(1, 0, 0, 0.5f));
        for (int i = 0; i < levels; ++i)
            nested = wrap(nested);
        return nested;
    }

private:
    // The custom transform is given the address of this, so it is a member: it is there for as
    // long as a test body uses the transforms. Its hooks are those of the base class.
    ICustomTransform::IImplementation m_identity;
};

} // namespace

// The nesting does end, but so deep down that a transform which calls itself for each level
// without a limit could run out of stack. That would end the whole test program instead of failing
// one check.
TEST_F(BadInput, groupsWithoutEnd) {
    expectErrorOrNoChange(nest(100'000, [&](const Node& inner) {
        const Node group = IDOMGroup::create(factory);
        group->appendChild(inner);
        return group;
    }));
}

// Each level is two nodes, a form and the instance that places it, so 30,000 levels make 60,000
// nodes. The way down leads through the instance to its form, not just from parent to child as
// with groups.
TEST_F(BadInput, formsWithoutEnd) {
    expectErrorOrNoChange(nest(30'000, [&](const Node& inner) {
        const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 1, 1});
        form->appendChild(inner);
        return IDOMFormInstance::create(factory, form);
    }));
}

// Here the depth has no end at all: the form's only child places the form again. A transform that
// follows instances gets out only by a limit or by noticing the circle.
TEST_F(BadInput, aFormThatPlacesItself) {
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 1, 1});
    form->appendChild(IDOMFormInstance::create(factory, form));
    expectErrorOrNoChange(IDOMFormInstance::create(factory, form));
    form->extractChild(nullptr);
}

// The monitor says at the first question that the work is aborted. Unlike the tests above, this
// one accepts no transform that lets the page pass: each has to ask at least once, even if it
// would find nothing to change in one plain rectangle.
TEST_F(BadInput, anAbortEndsEveryTransform) {
    struct CAborted : IAbort {
        bool isAborted() override { return true; }
    };
    const shared_ptr<IPage> page = openPDF({"0 0 9 9 re f"})->getPage(0);
    for (const auto& [name, transform] : createAll()) {
        transform->setProgressMonitor(IProgressMonitor::create(new CRCObjectSingle<CAborted>));
        EXPECT_EQ(errorOf([&] { transform->transformPage(page); }), errAborted) << name;
    }
}
