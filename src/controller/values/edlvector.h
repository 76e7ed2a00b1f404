// CEDLVector: a growable array whose first N elements need no heap.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

namespace DIZ {

[[noreturn, gnu::cold]] void throwVectorAccessError();
// Throws std::bad_alloc, or the error above when a damaged document has claimed a size beyond all reason.
[[noreturn, gnu::cold]] void throwVectorMemoryError();

// The storage is null at capacity 0, inline at capacity N, and otherwise a heap block of more than N elements. It
// shrinks only when the vector is emptied.
template<class T, uint32_t N = 1> class CEDLVector {
public:
    using value_type = T;
    using size_type = uint32_t;
    using iterator = T*;
    using const_iterator = const T*;
    using reference = T&;
    using const_reference = const T&;

    CEDLVector() = default;
    explicit CEDLVector(uint32_t count) { resize(count); }
    CEDLVector(std::initializer_list<T> values) { fill(values.begin(), uint32_t(values.size())); }
    CEDLVector(const T* values, uint32_t count) { fill(values, count); }
    // A copy gets room for the elements only, not the spare capacity of the other vector.
    CEDLVector(const CEDLVector& other) { fill(other.m_data, other.m_count); }
    CEDLVector(CEDLVector&& other) noexcept { take(other); }
    ~CEDLVector() { clear(); }

    CEDLVector& operator=(const CEDLVector& other) {
        if (this == &other)
            return *this;
        // With equal counts the elements are assigned in place, so nothing is allocated and the
        // capacity stays.
        if (m_count == other.m_count) {
            std::copy_n(other.m_data, m_count, m_data);
        } else {
            clear();
            fill(other.m_data, other.m_count);
        }
        return *this;
    }
    CEDLVector& operator=(CEDLVector&& other) noexcept {
        // Without this test, moving a vector to itself would clear its contents first.
        if (this != &other) {
            clear();
            take(other);
        }
        return *this;
    }

    uint32_t size() const { return m_count; }
    uint32_t capacity() const { return m_capacity; }
    bool empty() const { return m_count == 0; }
    T* data() { return m_data; }
    const T* data() const { return m_data; }
    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    const T* begin() const { return m_data; }
    const T* end() const { return m_data + m_count; }

    T& operator[](size_t index) { return m_data[checked(index)]; }
    const T& operator[](size_t index) const { return m_data[checked(index)]; }
    T& front() { return (*this)[0]; }
    const T& front() const { return (*this)[0]; }
    T& back() { return (*this)[size_t(m_count) - 1]; }
    const T& back() const { return (*this)[size_t(m_count) - 1]; }

    // New elements are 0, null or default-constructed.
    void resize(uint32_t count) {
        if (count == 0) {
            clear();
        } else if (count < m_count) {
            std::destroy(m_data + count, m_data + m_count);
            m_count = count;
        } else if (count > m_count) {
            if (count > m_capacity)
                setCapacity(grownCapacity(count));
            std::uninitialized_value_construct(m_data + m_count, m_data + count);
            m_count = count;
        }
    }

    // The capacity can't go below the number of elements.
    void setCapacity(uint32_t capacity) {
        if (capacity < m_count)
            throwVectorAccessError();
        // Small requests are rounded up to N, which allocate() answers with the inline storage.
        if (capacity && capacity <= N)
            capacity = N;
        if (capacity != m_capacity)
            moveTo(capacity ? allocate(capacity) : nullptr, capacity);
    }

    // This also gives up the storage, so a vector that is cleared and refilled beyond N elements
    // allocates again.
    void clear() {
        std::destroy(m_data, m_data + m_count);
        deallocate();
        m_data = nullptr;
        m_count = m_capacity = 0;
    }

    void push_back(const T& value) { emplace_back(value); }
    void push_back(T&& value) { emplace_back(std::move(value)); }

    template<class... A> T& emplace_back(A&&... arguments) {
        if (m_count < m_capacity) [[likely]] {
            // The count goes up only after construction, so a constructor that throws leaves the
            // vector as it was.
            T* element = std::construct_at(m_data + m_count, std::forward<A>(arguments)...);
            ++m_count;
            return *element;
        }
        return growBack(std::forward<A>(arguments)...);
    }
    void pop_back() {
        if (empty())
            throwVectorAccessError();
        // Removing the last remaining element goes through clear() and frees the storage too.
        resize(m_count - 1);
    }

    // The value is taken by copy, so it may come from this vector. It is added at the end and
    // rotated into place: x at 1 in a, b, c goes from a, b, c, x to a, x, b, c. An index equal to
    // the size appends.
    void insert(uint32_t index, T value) {
        if (index > m_count)
            throwVectorAccessError();
        emplace_back(std::move(value));
        std::rotate(m_data + index, m_data + m_count - 1, m_data + m_count);
    }
    void erase(uint32_t index) {
        checked(index);
        std::move(m_data + index + 1, m_data + m_count, m_data + index);
        resize(m_count - 1);
    }
    // The values may be this vector's own.
    void append(const T* values, uint32_t count) {
        // The sum below is 32 bits wide and would wrap without this check.
        if (count > UINT32_MAX - m_count)
            throwVectorAccessError();
        if (m_count + count > m_capacity) {
            CEDLVector grown;
            grown.setCapacity(grownCapacity(m_count + count));
            // The new values are copied before the old elements move, because they may be those
            // same elements.
            std::uninitialized_copy_n(values, count, grown.m_data + m_count);
            relocate(m_data, m_count, grown.m_data);
            // The old elements are already gone from their storage. Setting the count to 0 keeps
            // the assignment below from destroying them again, while it still frees the old block.
            grown.m_count = std::exchange(m_count, 0) + count;
            *this = std::move(grown);
        } else if (count) {
            std::uninitialized_copy_n(values, count, m_data + m_count);
            m_count += count;
        }
    }

    friend bool operator==(const CEDLVector& a, const CEDLVector& b) {
        return std::equal(a.begin(), a.end(), b.begin(), b.end());
    }

private:
    T* inlineStorage() { return reinterpret_cast<T*>(m_inline); }

    // The index keeps its full width, so a large one isn't cut down to a valid one. For back() on
    // an empty vector it wraps to the largest value and is refused.
    size_t checked(size_t index) const {
        if (index >= m_count) [[unlikely]]
            throwVectorAccessError();
        return index;
    }
    // Grows by half, or to the count asked for if that is more: from 10 elements, 11 gives 15 and
    // 20 gives 20. The product is taken in 64 bits because three times the count may not fit in
    // 32.
    uint32_t grownCapacity(uint32_t count) const {
        return uint32_t(std::clamp<uint64_t>(uint64_t(m_count) * 3 / 2, count, UINT32_MAX));
    }

    T* allocate(uint32_t capacity) {
        if (capacity == N)
            return inlineStorage();
        if (capacity > SIZE_MAX / 2 / sizeof(T))
            throwVectorAccessError();
        void* block;
        // malloc aligns only up to max_align_t. The size suits aligned_alloc because sizeof(T) is
        // a multiple of the alignment.
        if constexpr (alignof(T) > alignof(std::max_align_t))
            block = std::aligned_alloc(alignof(T), capacity * sizeof(T));
        else
            block = std::malloc(capacity * sizeof(T));
        if (!block)
            throwVectorMemoryError();
        return static_cast<T*>(block);
    }
    void deallocate() {
        if (m_capacity > N)
            std::free(m_data);
    }

    // Moves elements into raw storage and leaves the source raw as well, so the caller must not
    // destroy those again. The blocks must not overlap.
    static void relocate(T* from, uint32_t count, T* to) {
        if constexpr (std::is_trivially_copyable_v<T>) {
            if (count)
                std::memcpy(static_cast<void*>(to), from, count * sizeof(T));
        } else {
            std::uninitialized_move_n(from, count, to);
            std::destroy_n(from, count);
        }
    }
    // Expects a vector without elements, as it constructs over the storage without destroying
    // anything.
    void fill(const T* values, uint32_t count) {
        if (count) {
            setCapacity(count);
            std::uninitialized_copy_n(values, count, m_data);
            m_count = count;
        }
    }
    void moveTo(T* storage, uint32_t capacity) {
        relocate(m_data, m_count, storage);
        // This looks at the old capacity to tell a heap block from inline storage, so it must come
        // before the new one is set.
        deallocate();
        m_data = storage;
        m_capacity = capacity;
    }
    // A heap block changes hands and its elements keep their addresses. Inline elements must be
    // moved one by one, as their storage belongs to the other object. The other vector is left
    // empty, without storage. This vector must hold nothing beforehand.
    void take(CEDLVector& other) noexcept {
        if (other.m_capacity == N) {
            relocate(other.m_data, other.m_count, inlineStorage());
            m_data = inlineStorage();
        } else {
            m_data = other.m_data;
        }
        m_count = std::exchange(other.m_count, 0);
        m_capacity = std::exchange(other.m_capacity, 0);
        other.m_data = nullptr;
    }

    // The new element is constructed before the old ones move, because it may be made from one of them.
    template<class... A> [[gnu::noinline]] T& growBack(A&&... arguments) {
        // One more would wrap the count to 0.
        if (m_count == UINT32_MAX)
            throwVectorAccessError();
        T value(std::forward<A>(arguments)...);
        setCapacity(grownCapacity(m_count + 1));
        return *std::construct_at(m_data + m_count++, std::move(value));
    }

    T* m_data = nullptr;
    uint32_t m_count = 0;
    uint32_t m_capacity = 0;
    // These bytes stay uninitialized; only the first elements up to the count are alive when the
    // storage is inline.
    alignas(T) unsigned char m_inline[N * sizeof(T)];
};

} // namespace DIZ
