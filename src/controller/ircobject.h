// Reference-counted objects, and the smart pointer that holds them.
#pragma once

#include <atomic>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string_view> // std::hash
#include <type_traits>
#include <utility>

namespace DIZ {

// Every shared object derives from this. The count starts at 0, and the first shared_ptr makes it 1. An interface that
// is combined with others derives from its bases virtually, so that an object has only one count.
class IRCObject {
public:
    IRCObject() = default;
    IRCObject(const IRCObject&) {} // A copy starts with a count of its own.
    IRCObject& operator=(const IRCObject&) { return *this; }

    void addRef() const { m_count.fetch_add(1, std::memory_order_relaxed); }
    void release() const {
        if (m_count.fetch_sub(1, std::memory_order_acq_rel) == 1)
            destroy();
    }
    int32_t getRefCount() const { return m_count.load(std::memory_order_relaxed); }

protected:
    virtual ~IRCObject() = default;
    // The last release calls this. Long chains of objects override it to be deleted in a loop instead of by recursion.
    virtual void destroy() const { delete this; }

private:
    mutable std::atomic<int32_t> m_count{0};
};

// Objects of a class T are created as this class. Being final, it also catches a T that is still abstract.
template<class T> class CRCObjectSingle final : public T {
public:
    using T::T;
};

// This pointer is as small as a plain one. The count is thread-safe, but the variable itself isn't.
template<class T> class shared_ptr {
public:
    using element_type = T;

    shared_ptr() = default;
    shared_ptr(std::nullptr_t) {}
    // With addRef false, the pointer adopts a reference that the caller holds already.
    shared_ptr(T* object, bool addRef = true) : m_object(object) {
        if (m_object && addRef)
            m_object->addRef();
    }
    shared_ptr(const shared_ptr& other) : shared_ptr(other.m_object) {}
    shared_ptr(shared_ptr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template<class U>
    requires std::is_convertible_v<U*, T*> shared_ptr(const shared_ptr<U>& other)
        : shared_ptr(static_cast<T*>(other.get())) {}
    template<class U>
    requires std::is_convertible_v<U*, T*> shared_ptr(shared_ptr<U>&& other)
    noexcept : m_object(other.detach()) {}
    ~shared_ptr() {
        if (m_object)
            m_object->release();
    }

    // The variable holds the new object before the old one is released.
    shared_ptr& operator=(const shared_ptr& other) {
        shared_ptr(other).swap(*this);
        return *this;
    }
    shared_ptr& operator=(shared_ptr&& other) noexcept {
        shared_ptr(std::move(other)).swap(*this);
        return *this;
    }

    void reset() { shared_ptr().swap(*this); }
    void swap(shared_ptr& other) noexcept { std::swap(m_object, other.m_object); }
    // Hands the reference over to the caller.
    [[nodiscard]] T* detach() noexcept { return std::exchange(m_object, nullptr); }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    std::add_lvalue_reference_t<T> operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

    friend bool operator==(const shared_ptr& a, const shared_ptr& b) { return a.m_object == b.m_object; }
    friend bool operator==(const shared_ptr& a, std::nullptr_t) { return !a.m_object; }
    friend auto operator<=>(const shared_ptr& a, const shared_ptr& b) {
        return std::compare_three_way()(a.m_object, b.m_object);
    }

private:
    T* m_object = nullptr;
};

// Returns null when the object isn't a T.
template<class T, class U> shared_ptr<T> dynamicCast(const shared_ptr<U>& source) {
    return shared_ptr<T>(dynamic_cast<T*>(source.get()));
}

} // namespace DIZ

template<class T> struct std::hash<DIZ::shared_ptr<T>> {
    size_t operator()(const DIZ::shared_ptr<T>& p) const { return std::hash<T*>()(p.get()); }
};
