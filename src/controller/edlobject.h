// Objects that are created by class ID, copied through a factory and compared by content.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

namespace DIZ {

class IEDLClassFactory;

// A class ID has 16 bytes, read as four words. An ID of all zeros stands for no class.
struct CClassID {
    uint32_t words[4] = {};

    constexpr CClassID() = default;
    constexpr CClassID(uint32_t a, uint32_t b, uint32_t c, uint32_t d) : words{a, b, c, d} {}
    // Reads a text like "a83c1dbe-ee46-6e6c-082d-ffa95530880c", which gives the bytes in memory order.
    explicit constexpr CClassID(const char (&text)[37]) {
        int digits = 0;
        for (char c : text) {
            if (c == '-' || c == 0)
                continue;
            uint32_t value = c <= '9' ? c - '0' : c - 'a' + 10;
            int byte = digits / 2 % 4;
            words[digits / 8] |= value << (byte * 8 + (digits % 2 ? 0 : 4));
            ++digits;
        }
    }
    CEDLString toString() const;
    constexpr explicit operator bool() const { return words[0] | words[1] | words[2] | words[3]; }
    constexpr bool operator==(const CClassID&) const = default;
};

// Objects are created from parameter records that derive from this. They copy what they need and never keep the record.
class CClassParams {
public:
    virtual ~CClassParams() = default;
};

class IEDLObject : public IRCObject {
public:
    virtual const CClassID& getClassID() const = 0;

    // Returns false when the record is of another class or holds bad values.
    virtual bool init(CClassParams* /*params*/) { return false; }

    // Makes an independent copy. Returns false for an object that can't be copied.
    virtual bool clone(shared_ptr<IEDLObject>& /*copy*/, IEDLClassFactory* /*factory*/) { return false; }
};

// Objects with equal content have equal hashes, whatever their addresses.
class IDOMHashable : public IEDLObject {
public:
    // Hashes the content into a state of 0; many classes replace it. Returns false for an object of a class that has no
    // hash, and when the content can't be read.
    virtual bool hash(uint64_t& /*state*/) { return false; }
    uint64_t hashOrThrow();
};

} // namespace DIZ
