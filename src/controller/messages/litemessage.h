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
    // The context of the subscriber who is being called.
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

// A job ticket for a consumer to process: an IDOMJobTkContent, or null.
struct CEDLConsumerEventJobTkProcessMessageClassParams : CClassParams {
    shared_ptr<IEDLObject> jobTicket;
};
using CEDLConsumerEventJobTkProcess = CLiteMessageWithParams<9, CEDLConsumerEventJobTkProcessMessageClassParams>;

// May this be written, though it comes from an encrypted document? A subscriber may clear denyOutput.
class CEDLOutputFromEncryptedSourceMessage : public CLiteMessageOfType<14> {
public:
    bool denyOutput = true;
    int32_t permissions = -4; // the document's permission bits; 0 when unknown
};

struct CPageContentsSizeAvailableMessageClassParams : CClassParams {
    int32_t pageNumber = 0;
    int64_t firstSize = 0;
    int64_t secondSize = 0;
};
using CPageContentsSizeAvailableMessage = CLiteMessageWithParams<17, CPageContentsSizeAvailableMessageClassParams>;

using CEDLJobProgressPageMessage = CLiteMessageOfType<18>;

struct CEDLJobProgressTotalPagesMessageClassParams : CClassParams {
    int32_t totalPages = 0;
};
using CEDLJobProgressTotalPagesMessage = CLiteMessageWithParams<19, CEDLJobProgressTotalPagesMessageClassParams>;

struct CEDLXPSGetPageEventParams : CClassParams {
    int32_t page = -1;
    bool headerOnly = false;
};
using CEDLXPSGetPageEvent = CLiteMessageWithParams<1001, CEDLXPSGetPageEventParams>;
using CEDLXPSPauseEvent = CLiteMessageOfType<1003>;
using CEDLXPSResumeEvent = CLiteMessageOfType<1004>;

// The request for a page or document; whoever produces it answers in the message itself.
struct CTSCGetMessageClassParams : CClassParams {
    enum Kind { pageContent = 1, pageInformation = 2, document = 3 };
    int32_t documentIndex = 0;
    int32_t pageIndex = 0;
    bool headerOnly = false;
    int32_t kind = 0;
};
class CTSCGetMessage : public CLiteMessageWithParams<1005, CTSCGetMessageClassParams> {
public:
    enum Status { pending = 0, done = 1, notPresent = 2, refused = 3, failed = 4 };

    bool init(CClassParams* params) override {
        bool accepted = CLiteMessageWithParams::init(params);
        status = accepted ? pending : refused;
        return accepted;
    }

    // Set by the producer, the status last.
    shared_ptr<IEDLObject> result;
    CEDLVector<uint64_t> values; // DOMids
    std::exception_ptr error;    // why it failed
    std::atomic<int32_t> status{pending};
};

// 1 means that nobody else need see the message.
using LiteMessageCallback = int32_t (*)(CLiteMessage& message);

// Used by one thread at a time.
class CLiteMessageHandler : public IRCObject {
public:
    // The session's class factory makes the messages. Not owned.
    void attachSession(ISession* session);

    // Null without a record; an empty CClassParams serves for messages that need none.
    shared_ptr<CLiteMessage> createMessage(uint32_t type, CClassParams* params);

    // False when the callback is null, or subscribed with this context already.
    bool subscribe(uint32_t type, LiteMessageCallback callback, void* context);
    // With a null context, the callback's first subscription.
    void unsubscribe(uint32_t type, LiteMessageCallback callback, void* context);
    // Saves making a message that nobody would see.
    bool hasSubscribers(uint32_t type) const { return m_subscribers.contains(type) && !m_subscribers.at(type).empty(); }
    void postMessage(const shared_ptr<CLiteMessage>& message);

private:
    struct Subscriber {
        LiteMessageCallback callback;
        void* context;
    };
    ISession* m_session = nullptr;
    std::map<uint32_t, std::vector<Subscriber>> m_subscribers; // in the order they came
};

} // namespace DIZ
