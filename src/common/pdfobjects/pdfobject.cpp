// The PDF values that hold nothing: they never change, so that everybody may share them.
#include "common/pdfobjects/pdfobject.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "controller/values/pscalculator.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"
#include "common/pdfobjects/pdfstoredobject.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

void hashFlag(bool flag, uint64_t& state) { hashBytes(&flag, 1, state); }

// Returning the object itself as its own copy is right only as long as derived classes change
// nothing after construction. A value that could change would need real copies here.
template<class Interface, ePDFObjectType type> class CPDFValue : public Interface {
public:
    ePDFObjectType getType() const override { return type; }
    shared_ptr<IPDFObject> clone() override { return this; }
    shared_ptr<IPDFObject> deepCopy() override { return this; }
};

class CPDFInteger : public CPDFValue<IPDFInteger, ePDFInteger> {
public:
    explicit CPDFInteger(int32_t value) : m_value(value) {}
    int32_t getValue() const override { return m_value; }
    bool getInt(int32_t& value) const override {
        value = m_value;
        return true;
    }
    // Succeeds only if the float is exact. 16777217 would become 16777216, so value is set to 0
    // and the result is false; the second condition keeps a real 0 from looking like that failure.
    bool getFloat(float& value) const override {
        value = float(m_value);
        if (double(value) != m_value)
            value = 0;
        return value != 0 || m_value == 0;
    }
    bool getDouble(double& value) const override {
        value = m_value;
        return true;
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        writePostScriptText(output, std::to_string(m_value) + ' ');
    }
    void updateHash(uint64_t& state) override {
        // The type's name goes first in each updateHash, so that the integer 1 and the boolean
        // true, for example, don't feed the same bytes.
        hashText("Int", state);
        hashValue(m_value, state);
    }

private:
    int32_t m_value;
};

class CPDFBoolean : public CPDFValue<IPDFBoolean, ePDFBoolean> {
public:
    explicit CPDFBoolean(bool value) : m_value(value) {}
    bool getValue() const override { return m_value; }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        writePostScriptText(output, m_value ? "true " : "false ");
    }
    void updateHash(uint64_t& state) override {
        hashText("Bool", state);
        hashFlag(m_value, state);
    }

private:
    bool m_value;
};

class CPDFReal : public CPDFValue<IPDFReal, ePDFReal> {
public:
    explicit CPDFReal(double value) : m_value(value) {}
    double getValue() const override { return m_value; }
    // Takes whole numbers in the int32_t range only: 3.0 gives 3, while 2.5 and 3e9 fail and leave
    // value alone.
    bool getInt(int32_t& value) const override {
        // Negating the whole range test also turns NaN away, for which each comparison is false.
        // The cast below would be undefined for it.
        if (!(m_value >= INT32_MIN && m_value <= INT32_MAX) || m_value != std::floor(m_value))
            return false;
        value = int32_t(m_value);
        return true;
    }
    // Unlike an integer, a real may be rounded to the nearest float. Only NaN and magnitudes
    // beyond the float range are refused.
    bool getFloat(float& value) const override {
        if (!(std::abs(m_value) <= double(std::numeric_limits<float>::max())))
            return false;
        value = float(m_value);
        return true;
    }
    bool getDouble(double& value) const override {
        value = m_value;
        return true;
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        // The text is also that of calculator functions in PDF files, where numbers have no exponents. Six decimals
        // would lose small factors, so there are as many as a reader's float needs.
        char text[512] = "";
        // With 60 decimals even the smallest float, about 1.4e-45, keeps some 15 digits. The
        // largest double has 309 digits before the point, so sign, point, decimals and space still
        // fit into the 512 characters.
        constexpr int fewestDecimals = 6, mostDecimals = 60;
        for (int decimals = fewestDecimals; decimals <= mostDecimals; ++decimals) {
            dizSprintf(text, sizeof text, "%.*f ", decimals, m_value);
            // 0.5 stops at once with "0.500000", but 0.0000012345 would read back as 0.000001 and
            // goes on to ten decimals.
            if (float(dizStrtod(text, nullptr)) == float(m_value) || !std::isfinite(m_value))
                break;
        }
        writePostScriptText(output, text);
    }
    void updateHash(uint64_t& state) override {
        hashText("Real", state);
        hashValue(m_value, state);
    }

private:
    double m_value;
};

class CPDFNull : public CPDFValue<IPDFNull, ePDFNull> {
public:
    void writePostScript(const shared_ptr<IOutputStream>& output) override { writePostScriptText(output, "null "); }
    void updateHash(uint64_t& state) override { hashText("Null", state); }
};

void hashReference(const CPDFReference& reference, uint64_t& state) {
    hashText("Reference", state);
    hashValue(reference.objectNumber, state);
    hashValue(reference.generation, state);
}

class CPDFReferenceObj : public CPDFValue<IPDFReference, ePDFReference> {
public:
    explicit CPDFReferenceObj(const CPDFReference& value) : m_value(value) {}
    const CPDFReference& getValue() const override { return m_value; }
    bool hasReferences() const override { return true; }
    // PostScript has no indirect objects, so references must be resolved before writing.
    // hasReferences tells whether a value or container still has some.
    void writePostScript(const shared_ptr<IOutputStream>&) override { throwError(errUnsupported); }
    void updateHash(uint64_t& state) override { hashReference(m_value, state); }

private:
    CPDFReference m_value;
};

class CPDFFarReferenceObj : public CPDFValue<IPDFFarReference, ePDFFarReference> {
public:
    explicit CPDFFarReferenceObj(const CPDFFarReference& value) : m_value(value) {}
    const CPDFFarReference& getValue() const override { return m_value; }
    bool hasReferences() const override { return true; }
    void writePostScript(const shared_ptr<IOutputStream>&) override { throwError(errUnsupported); }
    // Starts like a plain reference and then adds both ids, so equal object numbers with different
    // ids give different input.
    void updateHash(uint64_t& state) override {
        hashReference(m_value.reference, state);
        hashValue(m_value.sourceId, state);
        hashValue(m_value.allocatorId, state);
    }

private:
    CPDFFarReference m_value;
};

class CPDFOperator : public CPDFValue<IPDFOperator, ePDFOperator> {
public:
    // The code isn't checked here. One outside 1 to psOperatorCount can be stored and hashed, and
    // throws when its name is needed, which includes writing it.
    explicit CPDFOperator(int32_t code) : m_code(code) {}
    CEDLString getName() const override {
        if (m_code < 1 || m_code > psOperatorCount)
            throwError(errInvalidPDFObject, "Invalid operator id present in IPDFOperator object");
        return getPSOperatorName(PSOperator(m_code));
    }
    int32_t getCode() const override { return m_code; }
    bool isExecutable() const override { return true; }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        writePostScriptText(output, getName() + ' ');
    }
    void updateHash(uint64_t& state) override {
        hashText("Operator", state);
        hashValue(m_code, state);
    }

private:
    int32_t m_code;
};

// In brackets; what isn't plain text goes as octal numbers.
CEDLString postScriptString(const CEDLString& bytes) {
    CEDLString text = "(";
    for (char c : bytes) {
        // Unsigned, because a plain char may be negative: byte 233 must become \351, with no sign
        // bits shifted in.
        auto byte = uint8_t(c);
        if (byte >= ' ' && byte <= '~' && !std::strchr("%()\\", c)) {
            text += c;
        } else {
            text += '\\';
            // Always three digits, so that a digit that follows in the text isn't read as part of
            // the number. An opening bracket, 40, gives 0, 5 and 0, that is \050.
            for (int shift : {6, 3, 0})
                text += char('0' + (byte >> shift & 7));
        }
    }
    return text + ')';
}

// Text may break off at a zero byte.
bool isUTF8Text(const CEDLString& bytes) {
    CEDLU32String ignored;
    return dizUtf8ToUtf32(bytes.c_str(), ignored);
}

class CPDFString : public CPDFValue<IPDFString, ePDFString> {
public:
    CPDFString(CEDLString bytes, bool executable, bool utf8Permitted)
        : m_bytes(std::move(bytes)), m_executable(executable), m_utf8Permitted(utf8Permitted) {}
    // The byte order mark is required, so even pure ASCII text without it doesn't count as UTF-8,
    // nor does marked text if the string was made without permission for it.
    bool isUTF8() const override {
        return m_utf8Permitted && m_bytes.starts_with("\xEF\xBB\xBF") && isUTF8Text(m_bytes);
    }
    const CEDLString& getValue() const override { return m_bytes; }
    CEDLString getTextString() const override {
        return dizWideToUtf8String(repairPDFTextString(m_bytes, m_utf8Permitted));
    }
    bool isExecutable() const override { return m_executable; }
    bool getString(CEDLString& value) const override {
        value = m_bytes;
        return true;
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        writePostScriptText(output, postScriptString(m_bytes) + (m_executable ? " cvx exec " : " "));
    }
    void updateHash(uint64_t& state) override {
        hashText("String", state);
        hashText(m_bytes, state);
        // Both flags belong to the hash, since strings with the same bytes are read or written
        // differently depending on them.
        hashFlag(m_utf8Permitted, state);
        hashFlag(m_executable, state);
    }

private:
    CEDLString m_bytes;
    bool m_executable;
    bool m_utf8Permitted;
};

class CPDFName : public CPDFValue<IPDFName, ePDFName> {
public:
    CPDFName(CEDLString bytes, bool executable) : m_bytes(std::move(bytes)), m_executable(executable) {}
    bool isExecutable() const override { return m_executable; }
    // Names need no byte order mark; it is enough that the bytes decode.
    bool isUTF8() const override { return isUTF8Text(m_bytes); }
    const CEDLString& getValue() const override { return m_bytes; }
    bool getString(CEDLString& value) const override {
        value = m_bytes;
        return true;
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        bool plain = true;
        // Spaces, control characters, bytes above '~' and PostScript's delimiters would end or
        // garble a name written directly. Such a name is written as a string that cvn turns into a
        // name: A/B becomes "(A/B) cvn". High bytes fail the test whether char is signed or not.
        for (char c : m_bytes)
            plain = plain && c > ' ' && c <= '~' && !std::strchr("%()/[]\\<>{}", c);
        if (plain)
            writePostScriptText(output, (m_executable ? "" : "/") + m_bytes + ' ');
        else
            writePostScriptText(output, postScriptString(m_bytes) + (m_executable ? " cvn\ncvx exec\n" : " cvn\n"));
    }
    void updateHash(uint64_t& state) override {
        hashText("Name", state);
        hashText(m_bytes, state);
        hashFlag(m_executable, state);
    }

private:
    CEDLString m_bytes;
    bool m_executable;
};

} // namespace

// Throws when there is no output or the write fails, so the writePostScript methods need no checks
// of their own. Text written before a failure stays in the output.
void writePostScriptText(const shared_ptr<IOutputStream>& output, std::string_view text) {
    if (!output)
        throwError(errBadArguments);
    if (!output->completeWriteString(text))
        throwError(errIO);
}

// Picks the integer type when nothing but a fraction of zero is lost: 3.0 becomes the integer 3,
// while 2.5 and 3e9 stay real.
shared_ptr<IPDFObject> IPDFObject::createNumber(double value) {
    int32_t integer = 0;
    // A temporary that only lends its getInt, so both places share one rule for what counts as an
    // integer.
    if (CRCObjectSingle<CPDFReal>(value).getInt(integer))
        return new CRCObjectSingle<CPDFInteger>(integer);
    return new CRCObjectSingle<CPDFReal>(value);
}
shared_ptr<IPDFInteger> IPDFInteger::create(int32_t value) { return new CRCObjectSingle<CPDFInteger>(value); }
shared_ptr<IPDFBoolean> IPDFBoolean::create(bool value) { return new CRCObjectSingle<CPDFBoolean>(value); }
shared_ptr<IPDFReal> IPDFReal::create(double value) { return new CRCObjectSingle<CPDFReal>(value); }
shared_ptr<IPDFNull> IPDFNull::create() { return new CRCObjectSingle<CPDFNull>; }
shared_ptr<IPDFReference> IPDFReference::create(const CPDFReference& reference) {
    return new CRCObjectSingle<CPDFReferenceObj>(reference);
}
shared_ptr<IPDFFarReference> IPDFFarReference::create(const CPDFFarReference& reference) {
    return new CRCObjectSingle<CPDFFarReferenceObj>(reference);
}
shared_ptr<IPDFOperator> IPDFOperator::create(int32_t code) { return new CRCObjectSingle<CPDFOperator>(code); }
// An unknown name throws here, so an operator made by name has a code from the operator table.
shared_ptr<IPDFOperator> IPDFOperator::create(const CEDLString& name) {
    PSOperator op;
    if (!findPSOperator(name, op))
        throwError(errBadArguments);
    return create(int32_t(op));
}

shared_ptr<IPDFString> IPDFString::create(CEDLString bytes, bool executable, bool utf8Permitted) {
    return new CRCObjectSingle<CPDFString>(std::move(bytes), executable, utf8Permitted);
}
// Takes UTF-8 and stores the bytes of a PDF text string. Text that isn't valid UTF-8, or that
// can't be encoded, throws instead of being stored in part.
shared_ptr<IPDFString> IPDFString::createTextString(const CEDLString& text, bool executable, bool utf8Permitted) {
    CEDLWString wide;
    CEDLString bytes;
    if (!dizUtf8ToWide(text, wide) || !encodePDFTextString(wide, bytes))
        throwError(errInvalidUnicode);
    return create(bytes, executable, utf8Permitted);
}
shared_ptr<IPDFString> IPDFString::createFromStream(const shared_ptr<IInputStream>& stream, bool executable,
                                                    bool utf8Permitted, uint64_t skipCount) {
    CEDLString bytes;
    if (!IInputStream::readAllToString(stream, bytes, int64_t(skipCount)))
        throwError(errIO);
    return create(bytes, executable, utf8Permitted);
}

shared_ptr<IPDFName> IPDFName::create(IEDLClassFactory* factory, const CEDLString& bytes) {
    if (!factory)
        throwError(errBadArguments);
    // A factory that also provides cached names can hand out one object for equal names, which is
    // possible because names never change. Other factories lead to a new object on each call.
    if (auto* names = dynamic_cast<ICachedNameProvider*>(factory))
        return names->getCachedName(bytes);
    return createUncached(bytes);
}
shared_ptr<IPDFName> IPDFName::createUncached(const CEDLString& bytes, bool executable) {
    return new CRCObjectSingle<CPDFName>(bytes, executable);
}

// Stored words.

CStoredObject::CStoredObject(double value) {
    // The word has 59 bits for the value beside the inline bit and the four type bits, so a double
    // fits if its lowest five bits are 0. 0.5 does, as does any value that came from a float; 0.1
    // ends in the bits 11010 and needs an object.
    auto bits = std::bit_cast<uint64_t>(value);
    if (bits & 31)
        keep(new CRCObjectSingle<CPDFReal>(value));
    else
        m_word = inlined(ePDFReal, bits >> 5);
}

CStoredObject::CStoredObject(const shared_ptr<IPDFObject>& object) {
    if (!object)
        throwError(errBadArguments);
    switch (object->getType()) {
    case ePDFNull:
        // The word stays as it was initialized, which already means null.
        break;
    case ePDFInteger:
        // Going through uint32_t keeps the sign of a negative number out of the type bits: -1 is
        // stored as 0xFFFFFFFF, and getObject casts it back to -1.
        m_word = inlined(ePDFInteger, uint32_t(static_cast<IPDFInteger&>(*object).getValue()));
        break;
    case ePDFBoolean:
        m_word = inlined(ePDFBoolean, static_cast<IPDFBoolean&>(*object).getValue());
        break;
    case ePDFOperator:
        m_word = inlined(ePDFOperator, uint32_t(static_cast<IPDFOperator&>(*object).getCode()));
        break;
    case ePDFReal: {
        auto bits = std::bit_cast<uint64_t>(static_cast<IPDFReal&>(*object).getValue());
        if (bits & 31)
            keep(object.get());
        else
            m_word = inlined(ePDFReal, bits >> 5);
        break;
    }
    case ePDFReference: {
        CPDFReference reference = static_cast<IPDFReference&>(*object).getValue();
        // The object number takes 32 of the 59 bits, which leaves 27 for the generation. Object 12
        // with generation 3 is stored as 3 << 32 | 12; a generation of 134217728 or more needs an
        // object.
        if (reference.generation >> 27)
            keep(object.get());
        else
            m_word = inlined(ePDFReference, uint64_t(reference.generation) << 32 | reference.objectNumber);
        break;
    }
    default:
        keep(object.get());
    }
}

// The type of an inline value is read from the word itself. Otherwise the word is 0 for null or
// refers to an object, which is asked.
ePDFObjectType CStoredObject::getType() const {
    if (m_word & inlineBit)
        return ePDFObjectType(m_word >> typeShift & 15);
    return m_word ? pointer()->getType() : ePDFNull;
}

// A kept object is returned itself, so changes to a container reach this element. Inline values
// get a new object on each call, so two results must not be compared by address.
shared_ptr<IPDFObject> CStoredObject::getObject() const {
    if (IPDFObject* object = pointer())
        return object;
    uint64_t payload = m_word & payloadMask;
    switch (getType()) {
    case ePDFInteger:
        return IPDFInteger::create(int32_t(payload));
    case ePDFBoolean:
        return IPDFBoolean::create(payload);
    case ePDFOperator:
        return IPDFOperator::create(int32_t(payload));
    case ePDFReal:
        // The shift pushes the inline bit and the type out at the top and brings back the five
        // zero bits at the bottom.
        return IPDFReal::create(std::bit_cast<double>(m_word << 5));
    case ePDFReference:
        return IPDFReference::create({uint32_t(payload), uint32_t(payload >> 32)});
    default:
        return IPDFNull::create();
    }
}

bool CStoredObject::hasReferences() const {
    const IPDFObject* object = pointer();
    // A kept object answers for itself, which covers far references, references with large
    // generations and whole containers. Only inline references are recognized by type.
    return object ? object->hasReferences() : getType() == ePDFReference;
}

// Compares by identity, not by content, and goes down through nested containers, each of which
// locks itself. The walk relies on no container holding itself, directly or deeper down, since it
// would not come to an end.
bool CStoredObject::contains(const shared_ptr<IPDFObject>& container) const {
    IPDFObject* object = pointer();
    if (!object)
        return false;
    if (object == container.get())
        return true;
    if (const auto* array = dynamic_cast<const IPDFArray*>(object))
        return array->containsObject(container);
    const auto* dictionary = dynamic_cast<const IPDFDictionary*>(object);
    return dictionary && dictionary->containsObject(container);
}

CStoredObject CStoredObject::deepCopy() const {
    IPDFObject* object = pointer();
    // Inline values are complete in the word, so copying it is enough. Kept objects decide for
    // themselves: values return the same object, containers a separate one.
    return object ? CStoredObject(object->deepCopy()) : *this;
}

// Guards containsObject, which looks for containers by identity. That would mean nothing for
// values, as inline ones get a new object each time.
void checkContainer(const shared_ptr<IPDFObject>& object) {
    if (!object ||
        (object->getType() != ePDFArray && object->getType() != ePDFDictionary && object->getType() != ePDFStream))
        throwError(errBadArguments);
}

} // namespace DrunVexa
