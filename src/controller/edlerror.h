// Errors: one exception type with a number, up to six parameters and the place it was thrown at.
#pragma once

#include "controller/text/edlstring.h"

#include <concepts>
#include <exception>
#include <initializer_list>

namespace DIZ {

enum EDLErrorCode : int32_t {
#define DIZ_ERROR(name, code, text) name = code,
#include "controller/edlerrortable.h"
#undef DIZ_ERROR
};

// Handlers catch errors by this interface.
class IEDLError : public std::exception {
public:
    virtual int32_t getErrorCode() const = 0;

    // Returns the place of the error followed by the text, in which %1 to %6 are replaced by the parameters.
    virtual CEDLWString getFormattedMessage(const CEDLWString& text) const = 0;
};

class CEDLError : public IEDLError {
public:
    CEDLError() = default;
    // The file name is UTF-8. It is null for an error without a place.
    CEDLError(int32_t code, const char* file, int line);

    // Returns a summary for logs, which is valid until the next call.
    const char* what() const noexcept override;
    int32_t getErrorCode() const override { return m_code; }
    CEDLWString getFormattedMessage(const CEDLWString& text) const override;

    // Parameters are numbered from 0 to 5. Other indices are ignored.
    virtual void setParameter(int index, double value);
    virtual void setParameter(int index, int64_t value);
    void setParameter(int index, int32_t value) { setParameter(index, int64_t(value)); }
    virtual void setParameter(int index, std::string_view utf8);
    void setParameter(int index, const char* utf8) { setParameter(index, std::string_view(utf8)); }
    virtual void setParameter(int index, std::u16string_view value);

private:
    static constexpr int parameterCount = 6;

    int32_t m_code = 0;
    CEDLWString m_parameters[parameterCount];
    CEDLWString m_location;
    mutable CEDLString m_what;
};

// Returns the text of an error code, or an empty text for an unknown code.
CEDLWString getDIZErrorMessage(int32_t code);

// An error code that remembers the source line in which it was written.
struct ErrorSite {
    ErrorSite(int32_t code, const char* file = __builtin_FILE(), int line = __builtin_LINE())
        : code(code), file(file), line(line) {}
    int32_t code;
    const char* file;
    int line;
};

class ErrorParameter {
public:
    ErrorParameter(std::floating_point auto value) : m_kind(real), m_real(value) {}
    ErrorParameter(std::integral auto value) : m_kind(integer), m_integer(int64_t(value)) {}
    ErrorParameter(const char* utf8) : m_kind(narrow), m_narrow(utf8 ? utf8 : "") {}
    ErrorParameter(std::string_view utf8) : m_kind(narrow), m_narrow(utf8) {}
    ErrorParameter(const CEDLString& utf8) : m_kind(narrow), m_narrow(utf8) {}
    ErrorParameter(std::u16string_view text) : m_kind(wide), m_wide(text) {}
    ErrorParameter(const CEDLWString& text) : m_kind(wide), m_wide(text) {}
    void setIn(CEDLError& error, int index) const;

private:
    enum { real, integer, narrow, wide } m_kind;
    union {
        double m_real;
        int64_t m_integer;
        std::string_view m_narrow;
        std::u16string_view m_wide;
    };
};

[[noreturn, gnu::cold]] void throwErrorAt(const ErrorSite& site, std::initializer_list<ErrorParameter> parameters);

// All errors are thrown through this function: throwError(errOpenForRead, path);
template<class... P> [[noreturn, gnu::cold]] void throwError(ErrorSite site, const P&... parameters) {
    throwErrorAt(site, {ErrorParameter(parameters)...});
}

} // namespace DIZ
