#include "controller/messages/messagehandler.h"

#include "controller/edlclassfactory.h"
#include "controller/isession.h"
#include "platform/clock.h"

#include <algorithm>

namespace DIZ {

bool CMessageHandler::attachSession(ISession* session) {
    m_session = session;
    bool registered = true;
    registered &= registerMessageType(1, createInitializedClass<CMessage>);
    registered &= registerMessageType(2, createInitializedClass<CTextMessage>);
    registered &= registerMessageType(3, createInitializedClass<CParametricTextMessage>);
    registered &= registerMessageType(4, createInitializedClass<CTimestampedMessage>);
    registered &= registerMessageType(5, createInitializedClass<CDiagnosticMessage>);
    registered &= registerMessageType(6, createInitializedClass<CMessageResponse>);
    return registered;
}

bool CMessageHandler::registerMessageType(uint32_t type, CreateFunction create) {
    m_messageTypes.push_back(type);
    IEDLClassFactory* factory = m_session ? m_session->getFactory() : nullptr;
    return factory && factory->registerCreateFunction(messageClassID(type), create);
}

void CMessageHandler::subscribe(const CClassID& subscriberID, MessageCallback callback, int32_t messageType,
                                const CClassID& sourceID, int32_t severity) {
    shared_ptr<CMessageSubscription> subscription = new CRCObjectSingle<CMessageSubscription>;
    subscription->subscriberID = subscriberID;
    subscription->callback = callback;
    subscription->messageType = messageType;
    subscription->sourceID = sourceID;
    subscription->severity = severity;
    m_subscriptions.push_back(subscription);
}

void CMessageHandler::unsubscribe(const CClassID& subscriberID) {
    std::erase_if(m_subscriptions, [&](const auto& each) { return each->subscriberID == subscriberID; });
}

shared_ptr<CMessage> CMessageHandler::createMessage(CMessageClassParams* params) {
    IEDLClassFactory* factory = m_session ? m_session->getFactory() : nullptr;
    if (!params || !factory)
        return nullptr;
    return createInstance<CMessage>(factory, messageClassID(uint32_t(params->messageType)), params);
}

int32_t CMessageHandler::postMessage(const shared_ptr<CMessage>& message) {
    message->setState(CMessage::queued);
    m_queue.push_back(message);
    return message->getMessageID();
}

bool CMessageHandler::waitForResponse(int32_t messageID, uint16_t timeoutMilliseconds) {
    auto found = std::find_if(m_queue.begin(), m_queue.end(),
                              [&](const auto& each) { return each->getMessageID() == messageID; });
    if (found == m_queue.end() || timeoutMilliseconds == 0)
        return false;
    shared_ptr<CMessage> message = *found;
    uint64_t end = platform::clock_nanoseconds() + timeoutMilliseconds * uint64_t(1000000);
    while (!message->getResponse()) {
        if (platform::clock_nanoseconds() >= end)
            return false;
        platform::sleep_milliseconds(1);
    }
    return true;
}

bool CMessageHandler::cancelMessage(int32_t messageID) {
    auto hasID = [&](const auto& each) { return each->getMessageID() == messageID; };
    if (auto queued = std::find_if(m_queue.begin(), m_queue.end(), hasID); queued != m_queue.end()) {
        (*queued)->setState(CMessage::finished);
        return true;
    }
    if (auto pending = std::find_if(m_pending.begin(), m_pending.end(), hasID); pending != m_pending.end()) {
        (*pending)->setState(CMessage::finished);
        m_pending.erase(pending);
        return true;
    }
    return false;
}

void CMessageHandler::processMessages() {
    while (!m_queue.empty()) {
        shared_ptr<CMessage> message = m_queue.front();
        message->setState(CMessage::delivering);
        dispatch(*message); // When this throws, the message stays the first.
        m_queue.pop_front();
    }
}

void CMessageHandler::dispatch(CMessage& message) {
    bool delivered = false;
    auto subscriptions = m_subscriptions; // The callbacks may change the original.
    for (const auto& each : subscriptions) {
        if ((each->messageType && each->messageType != message.getMessageType()) ||
            (each->sourceID && each->sourceID != message.getSourceID()) ||
            (each->severity && each->severity != message.getSeverity()))
            continue;
        delivered = true;
        bool handled = each->callback(each->subscriberID, message) == messageHandled;
        if (handled || message.getState() == CMessage::finished) {
            if (!message.requiresResponse())
                message.setState(CMessage::finished);
            break;
        }
    }
    if (delivered && message.requiresResponse()) {
        message.setState(CMessage::waiting);
        m_pending.push_back(shared_ptr<CMessage>(&message));
    }
}

} // namespace DIZ
