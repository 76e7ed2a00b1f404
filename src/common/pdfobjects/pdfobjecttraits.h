// Small questions about PDF objects and references.
#pragma once

#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

// Tells whether such objects hold others.
constexpr bool isPDFContainer(ePDFObjectType type) {
    return type == ePDFArray || type == ePDFDictionary || type == ePDFStream;
}

// Returns the reference as one number. Maps that it is the key of are sorted by object number.
constexpr uint64_t keyOf(const CPDFReference& reference) {
    return uint64_t(reference.objectNumber) << 32 | reference.generation;
}

} // namespace DrunVexa
