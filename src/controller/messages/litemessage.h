// Events between the inputs and outputs of documents, delivered at once on the poster's thread.
#pragma once

#include "controller/values/edlvector.h"
#include "controller/messages/message.h"

#include <exception>
#include <map>
#include <vector>

namespace DIZ {

class ISession;

class CLiteMessage : public IEDLObject {
public:
    enum State { uninitialised = 0, initialised = 1, delivered = 3 };

    int32_t getType() const { return int32_t(getClassID().words[3]); }
    // The user data is the context of the subscriber that is being called.
    void* getUserData() const { return m_userData; }
    void setUserData(void* userData) { m_userData = userData; }
    State getState() const { return m_state; }
    void setState(State state) { m_state = state; }

    // Messages without fields of their own take any record.
    bool init(CClassParams*) override {
        m_state = initialised;
        return true;
    }

private:
    State m_state = uninitialised;
    void* m_userData = nullptr;
};

template<uint32_t type> class CLiteMessageOfType : public CLiteMessage {
public:
    static constexpr CClassID classID = messageClassID(type);
    const CClassID& getClassID() const override { return classID; }
};

// A message that holds its record; it refuses other ones.
template<uint32_t type, class Params> class CLiteMessageWithParams : public CLiteMessageOfType<type>, public Params {
public:
    bool init(CClassParams* params) override {
        auto* given = dynamic_cast<Params*>(params);
        static_cast<Params&>(*this) = given ? *given : Params();
        this->setState(given ? CLiteMessage::initialised : CLiteMessage::uninitialised);
        return given;
    }
};

// This message gives a consumer a job ticket to process, which is an IDOMJobTkContent or null.
struct CEDLConsumerEventJobTkProcessMessageClassParams : CClassParams {
    shared_ptr<IEDLObject> jobTicket;
};
using CEDLConsumerEventJobTkProcess = CLiteMessageWithParams<9, CEDLConsumerEventJobTkProcessMessageClassParams>;

// This message asks whether content from an encrypted document may be written. A subscriber allows it by clearing
// denyOutput.
class CEDLOutputFromEncryptedSourceMessage : public CLiteMessageOfType<14> {
public:
    bool denyOutput = true;
    int32_t permissions = -4; // These are the document's permission bits, or 0 when they are unknown.
};

// This message tells how large the markup of an XPS page is. Both sizes are its length in bytes.
struct CPageContentsSizeAvailableMessageClassParams : CClassParams {
    int32_t pageNumber = 0; // Pages are counted from 1.
    int64_t firstSize = 0;
    int64_t secondSize = 0;
};
using CPageContentsSizeAvailableMessage = CLiteMessageWithParams<17, CPageContentsSizeAvailableMessageClassParams>;

using CEDLJobProgressPageMessage = CLiteMessageOfType<18>;

struct CEDLJobProgressTotalPagesMessageClassParams : CClassParams {
    int32_t totalPages = 0;
};
using CEDLJobProgressTotalPagesMessage = CLiteMessageWithParams<19, CEDLJobProgressTotalPagesMessageClassParams>;

// These messages control the XPS input while it reads: it delivers the page that is asked for, pauses and goes on.
struct CEDLXPSGetPageEventParams : CClassParams {
    int32_t page = -1;       // Pages are counted from 0 through all documents; -1 ends the job.
    bool headerOnly = false; // The page comes without its content.
};
using CEDLXPSGetPageEvent = CLiteMessageWithParams<1001, CEDLXPSGetPageEventParams>;
using CEDLXPSPauseEvent = CLiteMessageOfType<1003>;
using CEDLXPSResumeEvent = CLiteMessageOfType<1004>;

// This message requests a page or a document. Whoever produces it answers in the message itself.
struct CTSCGetMessageClassParams : CClassParams {
    enum Kind { pageContent = 1, pageInformation = 2, document = 3 };
    int32_t documentIndex = 0;
    int32_t pageIndex = 0;
    bool headerOnly = false;
    Kind kind{}; // A request without a kind is refused.
};
class CTSCGetMessage : public CLiteMessageWithParams<1005, CTSCGetMessageClassParams> {
public:
    enum Status { pending = 0, done = 1, notPresent = 2, refused = 3, failed = 4 };

    bool init(CClassParams* params) override {
        bool accepted = CLiteMessageWithParams::init(params);
        status = accepted ? pending : refused;
        return accepted;
    }

    // The producer sets these members, and the status last.
    shared_ptr<IEDLObject> result;
    CEDLVector<uint64_t> values; // The DOMids of a page's link targets.
    uint64_t pageID = 0;         // The DOMid of the page itself.
    std::exception_ptr error;    // It tells why the request failed.
    std::atomic<Status> status{pending};
};

// A callback returns messageHandled when no other subscriber need see the message.
using LiteMessageCallback = int32_t (*)(CLiteMessage& message);

// Only one thread at a time may use a handler.
class CLiteMessageHandler : public IRCObject {
public:
    // The session's class factory makes the messages. The handler doesn't own the session.
    void attachSession(ISession* session);

    // Returns null without a record. An empty CClassParams serves for messages that need none.
    shared_ptr<CLiteMessage> createMessage(uint32_t type, CClassParams* params);

    // Returns false when the callback is null, or already subscribed with this context.
    bool subscribe(uint32_t type, LiteMessageCallback callback, void* context);
    // With a null context, this ends the callback's first subscription.
    void unsubscribe(uint32_t type, LiteMessageCallback callback, void* context);
    // Asking first saves making a message that nobody would see.
    bool hasSubscribers(uint32_t type) const { return m_subscribers.contains(type) && !m_subscribers.at(type).empty(); }
    void postMessage(const shared_ptr<CLiteMessage>& message);

private:
    struct Subscriber {
        LiteMessageCallback callback;
        void* context;
    };
    ISession* m_session = nullptr;
    std::map<uint32_t, std::vector<Subscriber>> m_subscribers; // Each list is in the order of subscription.
};

} // namespace DIZ
