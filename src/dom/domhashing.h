// Content hashes of nodes, for caches inside one process.
#pragma once

#include "controller/values/edlhash.h"
#include "dom/domtypes.h"

namespace DIZ {

// Folds the node's look into the state. False: a part of it can't be told, and nothing made from the node may be cached
// under this hash.
// formsByContent: a form counts by what it holds, else by its identifier. recurse: children and forms count, too.
bool hashNode(IDOMNode& node, bool formsByContent, bool recurse, uint64_t& state);

void hashMatrix(const Matrix& matrix, uint64_t& state);
void hashRect(const Rect& rect, uint64_t& state);
bool hashHashable(IDOMHashable& object, uint64_t& state);
// Like hashHashable, for an object that may be absent.
template<class T> bool hashOptional(const shared_ptr<T>& object, uint64_t& state) {
    hashValue(uint8_t(bool(object)), state);
    return !object || hashHashable(*object, state);
}
// The count, then each value.
void hashVector32(const CEDLVector<uint32_t>& values, uint64_t& state);

} // namespace DIZ
