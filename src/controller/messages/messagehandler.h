// Queues messages and brings them to those who subscribed, when processMessages is called.
#pragma once

#include "controller/messages/message.h"

#include <deque>
#include <vector>

namespace DIZ {

class ISession;

// 1 means that nobody else need see the message.
using MessageCallback = int32_t (*)(CClassID subscriberID, CMessage& message);

// A 0 in type, source or severity takes messages with any.
class CMessageSubscription : public IRCObject {
public:
    CClassID subscriberID;
    MessageCallback callback = nullptr;
    int32_t messageType = 0;
    CClassID sourceID;
    int32_t severity = 0;
};

// Used by one thread at a time.
class CMessageHandler : public IRCObject {
public:
    // The session's class factory makes the messages. Not owned.
    bool attachSession(ISession* session);

    bool registerMessageType(uint32_t type, shared_ptr<IEDLObject> (*create)(CClassParams*, IEDLClassFactory*));
    const std::vector<uint32_t>& getMessageTypes() const { return m_messageTypes; }

    void subscribe(const CClassID& subscriberID, MessageCallback callback, int32_t messageType,
                   const CClassID& sourceID, int32_t severity);
    // All subscriptions of this ID.
    void unsubscribe(const CClassID& subscriberID);
    const std::vector<shared_ptr<CMessageSubscription>>& getSubscriptions() const { return m_subscriptions; }

    // Null without a record, or for an unknown type.
    shared_ptr<CMessage> createMessage(CMessageClassParams* params);
    int32_t postMessage(const shared_ptr<CMessage>& message);
    // True when a message that is still queued has its response, waiting for another thread to give it.
    bool waitForResponse(int32_t messageID, uint16_t timeoutMilliseconds);
    // False when the message is neither queued nor waiting for a response.
    bool cancelMessage(int32_t messageID);

    // Delivers what is queued, and what is posted meanwhile.
    void processMessages();

private:
    void dispatch(CMessage& message);

    ISession* m_session = nullptr;
    std::vector<uint32_t> m_messageTypes;
    std::vector<shared_ptr<CMessageSubscription>> m_subscriptions;
    std::deque<shared_ptr<CMessage>> m_queue;
    std::deque<shared_ptr<CMessage>> m_pending; // delivered, waiting for a response
};

} // namespace DIZ
