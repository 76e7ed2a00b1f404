/*
 * Gives property elements the contexts that store their child's object in the parent's record. The
 * overload of startProperty is chosen by the field's type: brushes and geometries are shared
 * objects, transforms are plain matrices. A context holds a reference to the field, so the
 * parent's context must outlive it. A field that an attribute has already set is refused before
 * any child is read.
 */
#include "drunvexa/xpsin/properties.h"

#include "dom/paint/dombrush.h"
#include "dom/geometry/domgeometry.h"
#include "dom/geometry/dommatrix.h"

namespace DIZ {

namespace {

using Count = DizChildRules::Count;

template<class T> class CObjectPropertyContext : public CXPSProcContext {
public:
    CObjectPropertyContext(DizName element, const DizChildRules& rules, shared_ptr<T>& field)
        : CXPSProcContext(rules), m_field(field) {
        // Non-null means already set, by an attribute or by an earlier element of the same name.
        if (field)
            throwError(errPropertySetTwice, element->text);
    }
    void accept(const shared_ptr<IEDLObject>& object) override { m_field = dynamicCast<T>(object); }

private:
    shared_ptr<T>& m_field;
};

class CMatrixProcContext : public CXPSProcContext {
public:
    CMatrixProcContext(const DizChildRules& rules, Matrix& field) : CXPSProcContext(rules), m_field(field) {}
    void accept(const shared_ptr<IEDLObject>& object) override {
        // An object that isn't a matrix leaves the field as it was.
        if (const auto matrix = dynamicCast<IDOMMatrix>(object))
            m_field = matrix->getMatrix();
    }

private:
    Matrix& m_field;
};

} // namespace

XPSContext startProperty(DizName element, shared_ptr<IDOMBrush>& field, bool) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.group = {names.SolidColorBrush, names.ImageBrush, names.VisualBrush,
                                               names.LinearGradientBrush, names.RadialGradientBrush},
                                     .count = Count::oneOfGroup};
    return std::make_unique<CObjectPropertyContext<IDOMBrush>>(element, rules, field);
}

XPSContext startProperty(DizName element, shared_ptr<IDOMPathGeometry>& field, bool) {
    static const DizChildRules rules{.group = {xpsNames().PathGeometry}, .count = Count::one};
    return std::make_unique<CObjectPropertyContext<IDOMPathGeometry>>(element, rules, field);
}

XPSContext startProperty(DizName element, Matrix& field, bool transformSet) {
    static const DizChildRules rules{.group = {xpsNames().MatrixTransform}, .count = Count::one};
    // A Matrix has no null state to test, so the parent's transformSet flag tells whether an
    // attribute came first.
    if (transformSet)
        throwError(errPropertySetTwice, element->text);
    return std::make_unique<CMatrixProcContext>(rules, field);
}

} // namespace DIZ
