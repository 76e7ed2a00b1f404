// A matrix as a shared object, for resource dictionaries.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

class IDOMMatrix : public IEDLObject {
public:
    struct Data : CClassParams {
        Matrix matrix;
    };
    virtual Matrix getMatrix() const = 0;
    virtual void setMatrix(const Matrix& matrix) = 0;
};

} // namespace DIZ
