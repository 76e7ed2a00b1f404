// Equal values of consecutive marks, which are kept only once.
#pragma once

#include "controller/ircobject.h"
#include "controller/values/geometry.h"

#include <array>
#include <atomic>
#include <cstring>
#include <functional>

namespace DIZ {

// Remembers the last few objects of a kind that this thread made, so that an equal one can be shared in place of
// another copy. They live as long as the thread: none may refer to an object that must be gone before its factory.
template<class T> class CRecentObjects {
public:
    // Returns null if none of them is the wanted one.
    template<class F> static shared_ptr<T> find(F&& isWanted) {
        for (const shared_ptr<T>& object : s_objects)
            if (object && isWanted(*object))
                return object;
        return nullptr;
    }
    static void add(const shared_ptr<T>& object) { s_objects[s_next++ % s_objects.size()] = object; }

private:
    static inline thread_local std::array<shared_ptr<T>, 8> s_objects;
    static inline thread_local size_t s_next = 0;
};

// Compares numbers without padding between them, and tells 0 from -0.
struct CEqualBits {
    template<class T> bool operator()(const T& a, const T& b) const { return std::memcmp(&a, &b, sizeof(T)) == 0; }
};

// Thousands of consecutive marks have the same matrix and the same line style. This holds such a value in the room of a
// pointer: equal values share one copy, and a T() takes none. A value for which T::refersToObjects() is true is only
// shared with the holders that were copied from this one, so that those objects don't live longer than their users.
template<class T, class Equal = std::equal_to<T>> class CSharedValue {
public:
    CSharedValue() = default;
    CSharedValue(const T& value) {
        if (Equal()(value, getDefault()))
            return;
        m_copy = CRecentObjects<Copy>::find([&](const Copy& copy) { return Equal()(copy.value, value); });
        if (m_copy)
            return;
        m_copy = new Copy(value);
        if constexpr (requires { value.refersToObjects(); })
            if (value.refersToObjects())
                return;
        CRecentObjects<Copy>::add(m_copy);
    }

    const T& get() const { return m_copy ? m_copy->value : getDefault(); }

private:
    // A page may have a million of these, so they do without the virtual functions of IRCObject.
    struct Copy {
        explicit Copy(const T& v) : value(v) {}
        void addRef() const { references.fetch_add(1, std::memory_order_relaxed); }
        void release() const {
            if (references.fetch_sub(1, std::memory_order_acq_rel) == 1)
                delete this;
        }

        const T value;
        mutable std::atomic<uint32_t> references{0};
    };
    static const T& getDefault() {
        static const T value{};
        return value;
    }

    shared_ptr<Copy> m_copy;
};
using CSharedMatrix = CSharedValue<Matrix, CEqualBits>;

} // namespace DIZ
