/*
 * Wraps one matrix in a shared object: the base class keeps it in the record m_data, the accessors
 * copy it out or replace it, and matrixClasses lists the class for creation.
 */
#include "dom/geometry/dommatrix.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

namespace DIZ {

class CDOMMatrix : public CDOMRecordObject<IDOMMatrix> {
public:
    const CClassID& getClassID() const override { return classid::CDOMMatrix; }

    Matrix getMatrix() const override { return m_data.matrix; }
    void setMatrix(const Matrix& matrix) override { m_data.matrix = matrix; }
};

CDOMClasses matrixClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMMatrix, createClass<CDOMMatrix>}};
    return rows;
}

} // namespace DIZ
