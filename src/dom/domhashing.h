// Content hashes of nodes. They serve as cache keys inside one process and are never stored.
#pragma once

#include "controller/values/edlhash.h"
#include "dom/domtypes.h"

namespace DIZ {

// Folds everything that affects the node's appearance into the state. Returns false if some part can't be hashed;
// nothing that is made from the node may be cached then.
// With formsByContent a form counts by its content, otherwise by its unique ID. With recurse, children and placed forms
// count too.
bool hashNode(IDOMNode& node, bool formsByContent, bool recurse, uint64_t& state);

void hashMatrix(const Matrix& matrix, uint64_t& state);
void hashRect(const Rect& rect, uint64_t& state);
// Folds the object's own hash into the state, where the hash() of many classes replaces the state. Returns false if
// the object can't be hashed.
bool hashHashable(IDOMHashable& object, uint64_t& state);
// Does the same as hashHashable for an object that may be null.
template<class T> bool hashOptional(const shared_ptr<T>& object, uint64_t& state) {
    hashValue(uint8_t(bool(object)), state);
    return !object || hashHashable(*object, state);
}
// Folds in the number of values and then each value.
void hashVector32(const CEDLVector<uint32_t>& values, uint64_t& state);

} // namespace DIZ
