// A count of nested calls, for recursions that a document could make endless.
#pragma once

namespace DIZ {

// Adds one to the counter while it lives. The counter is usually a thread_local variable of the recursive function.
class CDOMDepthGuard {
public:
    explicit CDOMDepthGuard(int& depth) : m_depth(depth) { ++m_depth; }
    CDOMDepthGuard(const CDOMDepthGuard&) = delete;
    CDOMDepthGuard& operator=(const CDOMDepthGuard&) = delete;
    ~CDOMDepthGuard() { --m_depth; }

private:
    int& m_depth;
};

} // namespace DIZ
