#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "common/pdfobjects/pdfstoredobject.h"

#include <mutex>

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPDFArray : public IPDFArray {
public:
    CPDFArray(uint32_t count, bool executable) : m_elements(count), m_executable(executable) {}

    ePDFObjectType getType() const override { return ePDFArray; }
    shared_ptr<IPDFObject> clone() override {
        std::lock_guard lock(m_lock);
        auto* copy = new CRCObjectSingle<CPDFArray>(0, m_executable);
        shared_ptr<IPDFObject> result(copy);
        copy->m_elements = m_elements;
        return result;
    }
    shared_ptr<IPDFObject> deepCopy() override {
        std::lock_guard lock(m_lock);
        auto* copy = new CRCObjectSingle<CPDFArray>(m_elements.size(), m_executable);
        shared_ptr<IPDFObject> result(copy);
        for (uint32_t i = 0; i < m_elements.size(); ++i)
            copy->m_elements[i] = m_elements[i].deepCopy();
        return result;
    }
    bool isExecutable() const override { return m_executable; }
    bool hasReferences() const override {
        std::lock_guard lock(m_lock);
        return std::any_of(m_elements.begin(), m_elements.end(), [](auto& element) { return element.hasReferences(); });
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        std::lock_guard lock(m_lock);
        writePostScriptText(output, m_executable ? "{ " : "[ ");
        for (const CStoredObject& element : m_elements)
            element.getObject()->writePostScript(output);
        writePostScriptText(output, m_executable ? "} " : "] ");
    }
    void updateHash(uint64_t& state) override {
        std::lock_guard lock(m_lock);
        hashBytes("Array", 5, state);
        hashBytes(&m_executable, 1, state);
        for (const CStoredObject& element : m_elements)
            element.getObject()->updateHash(state);
        hashBytes("EndArray", 8, state);
    }

    uint32_t getLength() const override {
        std::lock_guard lock(m_lock);
        return m_elements.size();
    }
    shared_ptr<IPDFObject> get(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        return m_elements[index].getObject();
    }
    ePDFObjectType getType(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        return m_elements[index].getType();
    }
    void set(uint32_t index, const shared_ptr<IPDFObject>& object) override {
        CStoredObject element(object);
        std::lock_guard lock(m_lock);
        if (index >= m_elements.size())
            m_elements.resize(index + 1);
        std::swap(m_elements[index], element); // the old one dies after the lock is left
    }
    void insert(uint32_t index, const shared_ptr<IPDFObject>& object) override {
        CStoredObject element(object);
        std::lock_guard lock(m_lock);
        m_elements.insert(index, std::move(element));
    }
    void remove(uint32_t index) override {
        CStoredObject removed;
        std::lock_guard lock(m_lock);
        if (index >= m_elements.size())
            throwError(errBadArguments);
        std::swap(m_elements[index], removed);
        m_elements.erase(index);
    }
    void append(const shared_ptr<IPDFObject>& object) override {
        CStoredObject element(object);
        std::lock_guard lock(m_lock);
        m_elements.push_back(std::move(element));
    }
    void copyElement(uint32_t index, const shared_ptr<IPDFArray>& other, uint32_t otherIndex) override {
        auto* source = dynamic_cast<CPDFArray*>(other.get());
        if (!source || source == this)
            throwError(errBadArguments);
        CStoredObject element;
        {
            std::lock_guard lock(source->m_lock);
            if (otherIndex >= source->m_elements.size())
                throwError(errIndex);
            element = source->m_elements[otherIndex];
        }
        std::lock_guard lock(m_lock);
        if (index >= m_elements.size())
            throwError(errIndex);
        std::swap(m_elements[index], element);
    }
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
        const CStoredObject& element = m_elements[index];
        if (!element.isInteger())
            throwError(errGeneral, "PDF Object not found");
        return element.getInteger();
    }
    bool containsObject(const shared_ptr<IPDFObject>& object) const override {
        checkContainer(object);
        std::lock_guard lock(m_lock);
        return std::any_of(m_elements.begin(), m_elements.end(),
                           [&](auto& element) { return element.contains(object); });
    }

private:
    mutable CEDLSmallLock m_lock; // taken before those of the containers in this one; guards the elements
    CEDLVector<CStoredObject> m_elements;
    const bool m_executable;
};

} // namespace

shared_ptr<IPDFArray> IPDFArray::create(uint32_t count, bool executable) {
    return new CRCObjectSingle<CPDFArray>(count, executable);
}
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
    box = {.left = numbers[0], .bottom = numbers[1], .top = numbers[3], .right = numbers[2]};
    return true;
}

} // namespace DrunVexa
