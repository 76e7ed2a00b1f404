/*
 * Builds errors and turns them into text. throwErrorAt shortens the file name, constructs a
 * CEDLError and lets each ErrorParameter choose the setParameter overload for its kind; these
 * overloads convert step by step until the UTF-16 one stores the text. getFormattedMessage puts
 * the stored parameters into a text such as getDIZErrorMessage returns, while what() lists the
 * code and the parameters without that text.
 */
#include "controller/edlerror.h"

#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"

namespace DIZ {

namespace {

struct Message {
    int32_t code;
    const char* text;
};
// The table is included here with a macro that makes rows, and in the header with one that makes
// enumerators, so codes and texts come from one list.
constexpr Message messages[] = {
#define DIZ_ERROR(name, code, text) {code, text},
#include "controller/edlerrortable.h"
#undef DIZ_ERROR
};

// Users and logs see the name of a source file in a short form: "./src/controller/streams/cstream.cpp" becomes
// "controller/streams/cstream".
CEDLString shortFileName(std::string_view file) {
    // Only the last "src/" is looked at, and only as a whole folder name: "mysrc/a.cpp" becomes
    // "mysrc/a".
    if (size_t src = file.rfind("src/"); src != file.npos && (src == 0 || file[src - 1] == '/'))
        file.remove_prefix(src + 4);
    return CEDLString(file.substr(0, file.rfind('.')));
}

// This serves our own texts, which are plain ASCII.
CEDLWString widen(std::string_view text) { return CEDLWString(text.begin(), text.end()); }

} // namespace

CEDLError::CEDLError(int32_t code, const char* file, int line) : m_code(code) {
    CEDLWString name;
    // A name that isn't valid UTF-8 costs only the place; the error itself is still made. The
    // final space separates the place from the message.
    if (file && dizWideFromUtf8CString(file, name))
        m_location = u'[' + name + u':' + widen(std::to_string(line)) + u"] ";
}

void CEDLError::setParameter(int index, double value) {
    // The largest double has 309 digits before the point, so 400 bytes hold any value. The text is
    // then cut to 19 characters; "0.500000" ends before that and stays whole.
    char text[400];
    dizSnprintf(text, sizeof text, "%f", value);
    text[19] = 0;
    setParameter(index, text);
}

void CEDLError::setParameter(int index, int64_t value) { setParameter(index, std::to_string(value)); }

void CEDLError::setParameter(int index, std::string_view utf8) {
    CEDLWString value;
    // Bad bytes must not make the reporting of another error fail, so a fixed text takes their
    // place.
    if (!dizUtf8ToWide(utf8.data(), utf8.size(), value))
        value = u"<CEDLError parameter not convertible to wide string>";
    setParameter(index, value);
}

void CEDLError::setParameter(int index, std::u16string_view value) {
    if (index >= 0 && index < parameterCount)
        m_parameters[index] = value;
}

CEDLWString CEDLError::getFormattedMessage(const CEDLWString& text) const {
    CEDLWString message = m_location;
    // The text also ends at a null character inside it.
    for (size_t i = 0; i < text.size() && text[i]; ++i) {
        // After a final '%' this is 0, which is no place, so the '%' is copied. In "%%1" the first
        // '%' is copied too, and the second starts the place %1.
        char16_t digit = i + 1 < text.size() ? text[i + 1] : 0;
        bool isPlace = (digit >= '1' && digit <= '9') || (digit >= 'A' && digit <= 'Z');
        if (text[i] != '%' || !isPlace) {
            message += text[i];
            continue;
        }
        // '1' + 6 is '7', so %1 to %6 are filled in, and %7 to %9 and %A to %Z become '?'.
        if (digit < '1' + parameterCount)
            message += m_parameters[digit - '1'];
        else
            message += u'?';
        ++i;
    }
    return message;
}

const char* CEDLError::what() const noexcept {
    try {
        CEDLWString text = u"DIZ error " + m_location + widen(std::to_string(m_code));
        // The list is opened by the first parameter: while that is empty, the others aren't shown.
        if (!m_parameters[0].empty()) {
            text += u" with parameters: ";
            for (const CEDLWString& parameter : m_parameters)
                if (!parameter.empty())
                    text += parameter + u' ';
        }
        // The member keeps the text alive after the return.
        m_what = dizWideToUtf8String(text);
        return m_what.c_str();
    } catch (const std::bad_alloc&) {
        // A literal needs no memory, which has just run out.
        return "DIZ error";
    }
}

CEDLWString getDIZErrorMessage(int32_t code) {
    for (const Message& message : messages)
        if (message.code == code)
            return widen(message.text);
    return {};
}

void ErrorParameter::setIn(CEDLError& error, int index) const {
    // m_kind tells which member of the union is in use; no other may be read.
    switch (m_kind) {
    case real:
        error.setParameter(index, m_real);
        break;
    case integer:
        error.setParameter(index, m_integer);
        break;
    case narrow:
        error.setParameter(index, m_narrow);
        break;
    case wide:
        error.setParameter(index, m_wide);
        break;
    }
}

void throwErrorAt(const ErrorSite& site, std::initializer_list<ErrorParameter> parameters) {
    // The temporary short name lives until the constructor has converted it.
    CEDLError error(site.code, shortFileName(site.file).c_str(), site.line);
    int index = 0;
    // The parameters may be views of the caller's texts, so they are stored in the error before
    // the throw unwinds. From the seventh on, setParameter ignores them.
    for (const ErrorParameter& parameter : parameters)
        parameter.setIn(error, index++);
    throw error;
}

} // namespace DIZ
