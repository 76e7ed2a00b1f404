/*
 * Tests forms and their instances: how the two matrices and the box make up the bounds, what a
 * clone shares and what it gets anew, and which arguments are refused. Small fake PDF objects
 * stand in for the source of a form, so their type and their failure to clone can be chosen by
 * each test.
 */
#include "dom/paint/dombrush.h"
#include "dom/nodes/domform.h"
#include "dom/domtest.h"

#include "dom/nodes/contentdetails.h"

namespace DIZ {
namespace {

class FormTest : public DOMTest {};

class Source : public DrunVexa::IPDFObject {
public:
    explicit Source(DrunVexa::ePDFObjectType type) : m_type(type) {}
    DrunVexa::ePDFObjectType getType() const override { return m_type; }
    // The clone keeps the type, which is what decides whether a cloned form keeps its source.
    shared_ptr<IPDFObject> clone() override { return new CRCObjectSingle<Source>(m_type); }
    shared_ptr<IPDFObject> deepCopy() override { return clone(); }
    void writePostScript(const shared_ptr<IOutputStream>&) override;
    void updateHash(uint64_t&) override {}

private:
    DrunVexa::ePDFObjectType m_type;
};
void Source::writePostScript(const shared_ptr<IOutputStream>&) {}

TEST_F(FormTest, instancesPlaceTheBoxByBothMatrices) {
    shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix{1, 0, 0, 1, 5, 5}, Rect{0, 0, 10, 10});
    EXPECT_EQ(form->getBounds(false, true), (Rect{0, 0, 10, 10}));
    EXPECT_EQ(form->getBounds(true, true), (Rect{5, 5, 10, 10}));
    shared_ptr<IDOMFormInstance> instance = IDOMFormInstance::create(factory, form, Matrix{2, 0, 0, 2, 0, 0});
    // The form's shift comes first and the instance's scale second: 5 * 2 = 10 and 10 * 2 = 20. In
    // the opposite order the corner would stay at 5.
    EXPECT_EQ(instance->getBounds(true, true), (Rect{10, 10, 20, 20}));
    EXPECT_EQ(instance->getBounds(false, true), (Rect{5, 5, 10, 10}));

    // Without a box its children tell.
    form->setBoundingBox(emptyRect);
    // With neither a box nor children there is nothing to measure.
    EXPECT_EQ(form->getBounds(true, true), emptyRect);
    form->appendChild(IDOMForm::create(factory, Matrix(), Rect{1, 1, 2, 2}));
    // The child's corner at 1 is shifted by 5 through the parent's matrix.
    EXPECT_EQ(form->getBounds(true, true), (Rect{6, 6, 2, 2}));
}

TEST_F(FormTest, copiesHaveTheirOwnIdentityAndSource) {
    struct {
        DrunVexa::ePDFObjectType type;
        bool kept;
    } cases[] = {{DrunVexa::ePDFDictionary, true}, {DrunVexa::ePDFStream, true}, {DrunVexa::ePDFArray, false}};
    // The array is cloned as well, but a form can't be made from one, so the copy has no source.
    // Cloning the form succeeds all the same.
    for (const auto& c : cases) {
        shared_ptr<DrunVexa::IPDFObject> source = new CRCObjectSingle<Source>(c.type);
        shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 1, 1}, source);
        auto copy = dynamicCast<IDOMForm>(form->cloneNode(factory));
        EXPECT_NE(copy->getUniqueID(), form->getUniqueID());
        EXPECT_NE(copy->getSourceObject(), source);
        EXPECT_EQ(bool(copy->getSourceObject()), c.kept) << c.type;
        EXPECT_EQ(copy->getBounds(true, true), (Rect{0, 0, 1, 1}));
    }
}

// Its data can't be read.
class DamagedSource : public Source {
public:
    DamagedSource() : Source(DrunVexa::ePDFStream) {}
    shared_ptr<IPDFObject> clone() override { throwError(errIO); }
};

TEST_F(FormTest, aFormWhoseSourceCannotBeReadHasNoCopy) {
    const shared_ptr<DrunVexa::IPDFObject> source = new CRCObjectSingle<DamagedSource>;
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 1, 1}, source);
    // The pointer starts out filled, to show that a failed clone empties it.
    shared_ptr<IEDLObject> copy = form;
    EXPECT_FALSE(form->clone(copy, factory));
    EXPECT_FALSE(copy);
}

TEST_F(FormTest, anInstanceWantsAForm) {
    shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), Rect());
    EXPECT_EQ(errorOf([&] { IDOMFormInstance::create(factory, nullptr); }), errBadArguments);
    shared_ptr<IDOMFormInstance> instance = IDOMFormInstance::create(factory, form);
    EXPECT_EQ(errorOf([&] { instance->setForm(nullptr); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { instance->setOpacity(1.01f); }), errBadArguments);
    // A quarter is exact in binary, so the comparison below can ask for equality.
    instance->setOpacity(0.25f);
    auto copy = dynamicCast<IDOMFormInstance>(instance->cloneNode(factory));
    // The copy places the very same form, not a clone of it.
    EXPECT_EQ(copy->getForm(), form);
    EXPECT_EQ(copy->getOpacity(), 0.25f);
}

} // namespace
} // namespace DIZ
