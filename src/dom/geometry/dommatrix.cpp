#include "dom/geometry/dommatrix.h"

#include "dom/domclassid.h"
#include "dom/domregister.h"

namespace DIZ {

class CDOMMatrix : public IDOMMatrix {
public:
    const CClassID& getClassID() const override { return classid::CDOMMatrix; }
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (record)
            m_data = *record;
        return record;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        return copy && copy->init(&m_data);
    }
    Matrix getMatrix() const override { return m_data.matrix; }
    void setMatrix(const Matrix& matrix) override { m_data.matrix = matrix; }

private:
    Data m_data;
};

CDOMClasses matrixClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMMatrix, createClass<CDOMMatrix>}};
    return rows;
}

} // namespace DIZ
