#include "controller/messages/message.h"

#include "controller/messages/messagehandler.h"
#include "controller/text/textencoding.h"
#include "platform/clock.h"

namespace DIZ {

CMessageClassParams::CMessageClassParams() = default;
CMessageClassParams::~CMessageClassParams() = default;

static std::atomic<int32_t> lastMessageID{0};

CMessage::CMessage() : m_messageID(++lastMessageID) {}
CMessage::~CMessage() = default;

bool CMessage::init(CClassParams* params) {
    auto* data = dynamic_cast<CMessageClassParams*>(params);
    if (!data)
        return false;
    m_messageType = data->messageType;
    m_severity = data->severity;
    m_sourceID = data->sourceID;
    m_requiresResponse = data->requiresResponse;
    m_response = data->response;
    m_state = initialised;
    return true;
}

int32_t CMessage::post(CMessageHandler& handler) {
    return m_state == uninitialised ? 0 : handler.postMessage(shared_ptr<CMessage>(this));
}

void CMessage::addResponse(const shared_ptr<CMessageResponse>& response) {
    shared_ptr<CMessageResponse> next;
    {
        std::lock_guard lock(m_responseLock);
        if (!m_response) {
            m_response = response;
            return;
        }
        next = m_response;
    }
    next->addResponse(response);
}

shared_ptr<CMessageResponse> CMessage::getResponse() const {
    std::lock_guard lock(m_responseLock);
    return m_response;
}

// Parameters whose value holds a '<' stay as they are, so nothing is substituted twice.
CEDLWString CParametricTextMessage::getText() const {
    CEDLWString text = m_text;
    for (size_t start = text.find(u'<'); start != text.npos; start = text.find(u'<', start)) {
        size_t end = text.find(u'>', start);
        if (end == text.npos)
            break;
        CEDLWString value = getParameter(text.substr(start + 1, end - start - 1));
        if (value.find(u'<') == value.npos) {
            text.replace(start, end + 1 - start, value);
            start += value.size();
        } else {
            start = end + 1;
        }
    }
    return text;
}

CEDLWString CParametricTextMessage::getParameter(const CEDLWString& name) const {
    auto number = [](int64_t value) { return dizUtf8ToWideString(std::to_string(value)); };
    auto seconds = [&](std::optional<int64_t> time) { return time ? number(*time) : CEDLWString(); };

    if (auto set = m_parameters.find(name); set != m_parameters.end())
        return set->second;
    if (name == u"DIZMessageType")
        return number(getMessageType());
    if (name == u"DIZMessageSeverity")
        return number(getSeverity());
    if (name == u"DIZMessageID")
        return number(getMessageID());
    if (name == u"CreationTimestamp")
        return seconds(getCreationTimestamp());
    if (name == u"PostedTimestamp")
        return seconds(getPostedTimestamp());
    if (name == u"SourceFunction")
        return dizUtf8ToWideString(getSourceFunction());
    if (name == u"SourceFile")
        return dizUtf8ToWideString(getSourceFile());
    if (name == u"SourceLineNumber")
        return number(getSourceLineNumber());
    if (name == u"ProcessID")
        return number(int32_t(getProcessID()));
    if (name == u"ThreadID")
        return number(int32_t(getThreadID()));
    if (name == u"MessageDetails") {
        if (!getPostedTimestamp())
            return {};
        return getParameter(u"PostedTimestamp") + getParameter(u"ProcessID") + getParameter(u"ThreadID") +
               getParameter(u"DIZMessageType") + getParameter(u"DIZMessageID") + getParameter(u"DIZMessageSeverity");
    }
    if (name == u"MessageSource")
        return getParameter(u"SourceFile") + getParameter(u"SourceLineNumber") + getParameter(u"SourceFunction");
    return u'<' + name + u'>';
}

CTimestampedMessage::CTimestampedMessage() : m_creationTime(platform::time_now()) {}

int32_t CTimestampedMessage::post(CMessageHandler& handler) {
    if (!m_postedTime)
        m_postedTime = platform::time_now();
    return CParametricTextMessage::post(handler);
}

} // namespace DIZ
