// Providers hand out the parts of a package by name, whether it lies in a file or comes through a pipe.
#pragma once

#include "common/xpspackage/packageparts.h"
#include "controller/isession.h"
#include "controller/streams/streamclasses.h"

namespace DIZ {

struct CXPSInputPart {
    CEDLString name;                 // as it was asked for
    shared_ptr<IInputStream> stream; // closed; null when the package has no such part
    uint64_t size = 0;               // as the archive declares it
    CEDLString contentType;
    eXPSPartType type = ePartUntyped;

    explicit operator bool() const { return bool(stream); }
};

// One thread at a time. The streams are independent of the provider and of each other. Nothing is read by init.
class IXPSDocProvider : public IEDLObject {
public:
    enum eProviderType : int32_t { eRandomAccess = 0, eSequential = 1, eRelationshipWalk = 2 };
    struct Data : CClassParams {
        // Sequential: an open stream. The others: a stream with random access, of which only clones are opened.
        shared_ptr<IInputStream> input;
        shared_ptr<ISession> owner;
        ReadNotification readNotification = nullptr;
        void* readContext = nullptr;
    };

    virtual eProviderType getProviderType() const = 0;

    // A part without a content type is errContentType.
    CXPSInputPart getPart(const CEDLString& name);
    // By the content types alone: the part needn't exist.
    eXPSPartType getPartType(const CEDLString& name) { return xpsPartTypeOf(findContentType(name)); }
    // Gives the reader the next piece of a part, or all of it. False when the package has no such part or piece.
    bool parseNextPiece(const CEDLString& name, CXPSPackageParser& reader);
    // Throws the error for a part that must be there and isn't: this one, or that which ended the input too early.
    [[noreturn]] void throwMissing(EDLErrorCode code, const CEDLString& name) const;

protected:
    struct Piece {
        shared_ptr<IInputStream> stream; // null when there is none
        bool last = true;
    };
    virtual shared_ptr<IInputStream> openPart(const CEDLString& name, uint64_t& size) = 0;
    // Where the whole part is at hand at once, it is its own only piece.
    virtual Piece openPiece(const CEDLString& name, uint32_t number);

    std::exception_ptr m_inputError;

private:
    CEDLString findContentType(const CEDLString& name);

    CXPSContentTypes m_contentTypes;
};

// Registers the providers under their names: "xpsfile", "xpsstream" and "xps".
void registerXPSProviders(IEDLClassFactory& factory);

} // namespace DIZ
