/*
 * Makes messages by type number and hands each to the subscribers of its type, in the order of
 * subscription. attachSession must come first, with the factory already set in the session,
 * because it registers the classes that createMessage asks for. The session is only borrowed and
 * must outlive this use. An exception from a callback doesn't reach the poster.
 */
#include "controller/messages/litemessage.h"

#include "controller/edlclassfactory.h"
#include "controller/hostservices.h"
#include "controller/isession.h"

#include <algorithm>

namespace DIZ {

namespace {

// The ID in a row equals messageClassID of the type, which is what createMessage looks up.
template<class T> constexpr CClassRow row{T::classID, createInitializedClass<T>};

constexpr CClassRow messageClasses[] = {
    row<CEDLConsumerEventJobTkProcess>,
    row<CEDLXPSGetPageEvent>,
    row<CEDLXPSPauseEvent>,
    row<CEDLXPSResumeEvent>,
    row<CEDLOutputFromEncryptedSourceMessage>,
    row<CPageContentsSizeAvailableMessage>,
    row<CEDLJobProgressPageMessage>,
    row<CEDLJobProgressTotalPagesMessage>,
    row<CTSCGetMessage>,
};

} // namespace

void CLiteMessageHandler::attachSession(ISession* session) {
    m_session = session;
    if (IEDLClassFactory* factory = session->getFactory())
        factory->registerClasses(messageClasses);
}

shared_ptr<CLiteMessage> CLiteMessageHandler::createMessage(uint32_t type, CClassParams* params) {
    // The factory is asked for on each call, and without a session or factory the result is null.
    IEDLClassFactory* factory = m_session ? m_session->getFactory() : nullptr;
    return params && factory ? createInstance<CLiteMessage>(factory, messageClassID(type), params) : nullptr;
}

bool CLiteMessageHandler::subscribe(uint32_t type, LiteMessageCallback callback, void* context) {
    if (!callback)
        return false;
    std::vector<Subscriber>& subscribers = m_subscribers[type];
    for (const Subscriber& each : subscribers)
        if (each.callback == callback && each.context == context)
            return false;
    subscribers.push_back({callback, context});
    return true;
}

void CLiteMessageHandler::unsubscribe(uint32_t type, LiteMessageCallback callback, void* context) {
    const auto list = m_subscribers.find(type);
    if (list == m_subscribers.end())
        return;
    std::vector<Subscriber>& subscribers = list->second;
    // If a callback is subscribed with contexts A and then B, a null context removes A and leaves
    // B.
    auto found = std::find_if(subscribers.begin(), subscribers.end(), [&](const Subscriber& each) {
        return each.callback == callback && (!context || each.context == context);
    });
    // An emptied list stays in the map, which is why hasSubscribers also looks at its length.
    if (found != subscribers.end())
        subscribers.erase(found);
}

void CLiteMessageHandler::postMessage(const shared_ptr<CLiteMessage>& message) {
    const char* function = "DIZ::CLiteMessageHandler::postMessage";
    if (!message) {
        dizDebugMessage(function, "clitemessagehandler: NULL message given");
        return;
    }
    if (message->getState() == CLiteMessage::uninitialised) {
        dizDebugMessage(function, "clitemessagehandler: message not initialised");
        return;
    }
    const auto found = m_subscribers.find(uint32_t(message->getType()));
    if (found == m_subscribers.end())
        return;
    // A subscriber removed during delivery is therefore still called for this message, and one
    // added now waits for the next.
    const auto subscribers = found->second; // The callbacks may change the original.
    for (const Subscriber& each : subscribers) {
        // This must be set before each call, since the callback gets its context only through the
        // message.
        message->setUserData(each.context);
        try {
            int32_t answer = each.callback(*message);
            // The state changes only after a callback has returned. If all of them throw, the
            // message keeps its state, though each is still called in turn.
            message->setState(CLiteMessage::delivered);
            if (answer == messageHandled)
                break;
        } catch (...) {
            dizDebugMessage(function, "clitemessagehandler: exception occured in client callback");
        }
    }
}

} // namespace DIZ
