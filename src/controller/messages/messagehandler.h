// The message handler queues messages and delivers them to their subscribers when processMessages is called.
#pragma once

#include "controller/messages/message.h"

#include <deque>
#include <vector>

namespace DIZ {

class ISession;

// A callback returns messageHandled when no other subscriber need see the message.
using MessageCallback = int32_t (*)(CClassID subscriberID, CMessage& message);

// A type, source or severity of 0 matches every message.
class CMessageSubscription : public IRCObject {
public:
    CClassID subscriberID;
    MessageCallback callback = nullptr;
    int32_t messageType = 0;
    CClassID sourceID;
    int32_t severity = 0;
};

// Only one thread at a time may use a handler.
class CMessageHandler : public IRCObject {
public:
    // The session's class factory makes the messages. The handler doesn't own the session.
    bool attachSession(ISession* session);

    bool registerMessageType(uint32_t type, shared_ptr<IEDLObject> (*create)(CClassParams*, IEDLClassFactory*));
    const std::vector<uint32_t>& getMessageTypes() const { return m_messageTypes; }

    void subscribe(const CClassID& subscriberID, MessageCallback callback, int32_t messageType,
                   const CClassID& sourceID, int32_t severity);
    // Ends all subscriptions with this ID.
    void unsubscribe(const CClassID& subscriberID);
    const std::vector<shared_ptr<CMessageSubscription>>& getSubscriptions() const { return m_subscriptions; }

    // Returns null without a record, or for an unknown type.
    shared_ptr<CMessage> createMessage(CMessageClassParams* params);
    int32_t postMessage(const shared_ptr<CMessage>& message);
    // Waits for another thread to respond to a message that is still queued. Returns whether the response is there.
    bool waitForResponse(int32_t messageID, uint16_t timeoutMilliseconds);
    // Returns false when the message is neither queued nor waiting for a response.
    bool cancelMessage(int32_t messageID);

    // Delivers what is queued, and what is posted meanwhile.
    void processMessages();

private:
    void dispatch(CMessage& message);

    ISession* m_session = nullptr;
    std::vector<uint32_t> m_messageTypes;
    std::vector<shared_ptr<CMessageSubscription>> m_subscriptions;
    std::deque<shared_ptr<CMessage>> m_queue;
    std::deque<shared_ptr<CMessage>> m_pending; // These were delivered and wait for a response.
};

} // namespace DIZ
