/*
 * Implements the PDF array: a list of stored elements behind a lock, which grows when it is
 * written past its end. From 16 elements up, deep copying is lazy: the copy points to a read-only
 * set of elements, which further deep copies share. Reading goes through elements() or at(), and
 * changes go through own(), which first turns a shared set into private elements. So an array uses
 * either its own elements or a shared set, never a mix, and the public methods take the lock
 * before they touch either.
 */
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "common/pdfobjects/pdfobjecttraits.h"
#include "common/pdfobjects/pdfstoredobject.h"

#include <mutex>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Elements that an array and its deep copies have in common. They never change, and the containers among them belong to
// no array, so nobody may get hold of one.
struct CSharedElements : IRCObject {
    // Containers are copied here, so that later changes to the originals don't show in the set.
    // Other values never change and stay as they are.
    explicit CSharedElements(const CEDLVector<CStoredObject>& originals) : elements(originals.size()) {
        for (uint32_t i = 0; i < elements.size(); ++i) {
            elements[i] = originals[i].deepCopy();
            hasContainers |= isPDFContainer(elements[i].getType());
        }
    }
    CEDLVector<CStoredObject> elements;
    bool hasContainers = false;
};

class CPDFArray : public IPDFArray {
public:
    CPDFArray(uint32_t count, bool executable) : m_elements(count), m_executable(executable) {}

    ePDFObjectType getType() const override { return ePDFArray; }
    // A shallow copy: the containers in it are the same objects as here. A shared set with
    // containers therefore can't be passed on; own() first gives this array containers of its own,
    // which both arrays then hold.
    shared_ptr<IPDFObject> clone() override {
        std::lock_guard lock(m_lock);
        auto* copy = new CRCObjectSingle<CPDFArray>(0, m_executable);
        // Held from here on, so that an exception further down frees the copy.
        shared_ptr<IPDFObject> result(copy);
        if (m_shared && !m_shared->hasContainers)
            copy->m_shared = m_shared;
        else
            copy->m_elements = own();
        return result;
    }
    shared_ptr<IPDFObject> deepCopy() override {
        std::lock_guard lock(m_lock);
        auto* copy = new CRCObjectSingle<CPDFArray>(0, m_executable);
        shared_ptr<IPDFObject> result(copy);
        if (!m_shared && m_elements.size() < leastShared) {
            copy->m_elements.resize(m_elements.size());
            for (uint32_t i = 0; i < m_elements.size(); ++i)
                copy->m_elements[i] = m_elements[i].deepCopy();
            return result;
        }
        copy->m_shared =
            m_shared ? m_shared : shared_ptr<CSharedElements>(new CRCObjectSingle<CSharedElements>(m_elements));
        // With containers inside, this array keeps its own elements, because callers may hold
        // those containers and expect to see their changes here. Without any, both arrays use the
        // set: 20 integers then exist once, however many deep copies follow.
        if (!m_shared && !copy->m_shared->hasContainers) {
            m_shared = copy->m_shared;
            m_elements.clear();
        }
        return result;
    }
    bool isExecutable() const override { return m_executable; }
    bool hasReferences() const override {
        std::lock_guard lock(m_lock);
        return std::ranges::any_of(elements(), [](auto& element) { return element.hasReferences(); });
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        std::lock_guard lock(m_lock);
        writePostScriptText(output, m_executable ? "{ " : "[ ");
        for (const CStoredObject& element : elements())
            element.getObject()->writePostScript(output);
        writePostScriptText(output, m_executable ? "} " : "] ");
    }
    void updateHash(uint64_t& state) override {
        std::lock_guard lock(m_lock);
        hashBytes("Array", 5, state);
        hashBytes(&m_executable, 1, state);
        for (const CStoredObject& element : elements())
            element.getObject()->updateHash(state);
        // The end mark tells nestings apart. Without it, [[1] 2] and [[1 2]] would feed the same
        // bytes to the hash.
        hashBytes("EndArray", 8, state);
    }

    uint32_t getLength() const override {
        std::lock_guard lock(m_lock);
        return elements().size();
    }
    shared_ptr<IPDFObject> get(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        return at(index).getObject();
    }
    ePDFObjectType getType(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        return elements()[index].getType();
    }
    void set(uint32_t index, const shared_ptr<IPDFObject>& object) override {
        if (index == UINT32_MAX) // The size it asks for would wrap around to 0, and empty the array.
            throwVectorAccessError();
        // Made before the lock is taken, so a null object throws while the array is still
        // unchanged.
        CStoredObject element(object);
        std::lock_guard lock(m_lock);
        // Writing past the end fills the gap with nulls: setting index 5 in an array of 2 makes 6
        // elements, and 2, 3 and 4 are null.
        if (index >= own().size())
            m_elements.resize(index + 1);
        std::swap(m_elements[index], element); // the old one dies after the lock is left
    }
    void insert(uint32_t index, const shared_ptr<IPDFObject>& object) override {
        CStoredObject element(object);
        std::lock_guard lock(m_lock);
        own().insert(index, std::move(element));
    }
    void remove(uint32_t index) override {
        // Declared before the lock, so that the element taken out is destroyed after the lock is
        // released.
        CStoredObject removed;
        std::lock_guard lock(m_lock);
        if (index >= own().size())
            throwError(errBadArguments);
        std::swap(m_elements[index], removed);
        m_elements.erase(index);
    }
    void append(const shared_ptr<IPDFObject>& object) override {
        CStoredObject element(object);
        std::lock_guard lock(m_lock);
        own().push_back(std::move(element));
    }
    void copyElement(uint32_t index, const shared_ptr<IPDFArray>& other, uint32_t otherIndex) override {
        auto* source = dynamic_cast<CPDFArray*>(other.get());
        if (!source || source == this)
            throwError(errBadArguments);
        CStoredObject element;
        {
            // The source's lock is released before this array's own is taken. Two arrays that copy
            // from each other at the same time thus can't block each other.
            std::lock_guard lock(source->m_lock);
            if (otherIndex >= source->elements().size())
                throwError(errIndex);
            element = source->at(otherIndex);
        }
        std::lock_guard lock(m_lock);
        if (index >= own().size())
            throwError(errIndex);
        std::swap(m_elements[index], element);
    }
    // Succeeds only if the array has elements and all of them are numbers. A value that isn't one
    // clears what was gathered; an empty array fails before numbers is touched.
    bool getNumbers(CEDLVector<double>& numbers) const override {
        uint32_t count = getLength();
        if (!count)
            return false;
        numbers.resize(count);
        for (uint32_t i = 0; i < count; ++i) {
            if (!get(i)->getDouble(numbers[i])) {
                numbers.clear();
                return false;
            }
        }
        return true;
    }
    int32_t getInteger(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        const CStoredObject& element = elements()[index];
        if (!element.isInteger())
            throwError(errGeneral, "PDF Object not found");
        return element.getInteger();
    }
    bool containsObject(const shared_ptr<IPDFObject>& object) const override {
        checkContainer(object);
        std::lock_guard lock(m_lock);
        return std::ranges::any_of(elements(), [&](auto& element) { return element.contains(object); });
    }

private:
    static constexpr uint32_t leastShared = 16; // Fewer elements take no more memory than what would be shared.

    // These expect the lock held.
    const CEDLVector<CStoredObject>& elements() const { return m_shared ? m_shared->elements : m_elements; }
    // An element that may be handed out.
    const CStoredObject& at(uint32_t index) const {
        // Containers in a shared set must not leave it, so asking for one makes all elements
        // private first. Anything else is read from the set, which stays shared.
        return m_shared && isPDFContainer(elements()[index].getType()) ? own()[index] : elements()[index];
    }
    // Const, because even get() may have to end the sharing.
    CEDLVector<CStoredObject>& own() const {
        if (m_shared) {
            m_elements.resize(m_shared->elements.size());
            for (uint32_t i = 0; i < m_elements.size(); ++i)
                m_elements[i] = m_shared->elements[i].deepCopy();
            // Dropped last: if a copy above throws, elements() still reads the complete shared
            // set, and the next call starts over.
            m_shared = nullptr;
        }
        return m_elements;
    }

    mutable CEDLSmallLock m_lock; // taken before those of the containers in this one; guards the elements
    mutable CEDLVector<CStoredObject> m_elements; // none while others are shared
    mutable shared_ptr<const CSharedElements> m_shared;
    const bool m_executable;
};

} // namespace

shared_ptr<IPDFArray> IPDFArray::create(uint32_t count, bool executable) {
    return new CRCObjectSingle<CPDFArray>(count, executable);
}
// A null among the objects makes set() throw, and no array is returned.
shared_ptr<IPDFArray> IPDFArray::create(const CEDLVector<shared_ptr<IPDFObject>>& objects, bool executable) {
    auto array = create(objects.size(), executable);
    for (uint32_t i = 0; i < objects.size(); ++i)
        array->set(i, objects[i]);
    return array;
}

bool IPDFArray::getRect(PDFBox& box) const {
    CEDLVector<double> numbers;
    if (!getNumbers(numbers) || numbers.size() != 4)
        return false;
    // The numbers come as left, bottom, right, top: [0 0 612 792] gives right 612 and top 792.
    // They are taken as they are, without sorting the corners.
    box = {.left = numbers[0], .bottom = numbers[1], .top = numbers[3], .right = numbers[2]};
    return true;
}

} // namespace DrunVexa
