// The messages that components queue for each other: typed, filtered by source and severity, answered by responses.
// The light kind that is delivered at once is in litemessage.h.
#pragma once

#include "controller/edlobject.h"

#include <atomic>
#include <map>
#include <mutex>
#include <optional>

namespace DIZ {

class CMessageHandler;
class CMessageResponse;

// Returns the ID of the class that implements a message type.
constexpr CClassID messageClassID(uint32_t type) { return {0x75f3370a, 0xb3e14251, 0xaa7efe94, type}; }

// A subscriber's callback returns this when no other subscriber need see the message.
constexpr int32_t messageHandled = 1;

struct CMessageClassParams : CClassParams {
    CMessageClassParams();
    ~CMessageClassParams() override;
    int32_t messageType = 0;
    int32_t severity = 0;
    CClassID sourceID;
    bool requiresResponse = false;
    shared_ptr<CMessageResponse> response;
};

class CMessage : public IEDLObject {
public:
    // uninitialised -> initialised  init
    // initialised   -> queued       CMessageHandler::postMessage
    // queued        -> delivering   CMessageHandler::processMessages
    // delivering    -> waiting      handled, a response is required
    // any           -> finished     handled, or cancelled
    enum State { uninitialised = 0, initialised = 1, queued = 2, delivering = 3, waiting = 4, finished = 6 };

    static constexpr CClassID classID = messageClassID(1);

    CMessage();
    ~CMessage() override;
    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;

    // Returns the message's ID, or 0 when the message isn't initialised.
    virtual int32_t post(CMessageHandler& handler);

    int32_t getMessageType() const { return m_messageType; }
    int32_t getSeverity() const { return m_severity; }
    const CClassID& getSourceID() const { return m_sourceID; }
    int32_t getMessageID() const { return m_messageID; } // IDs count from 1 in a process.
    bool requiresResponse() const { return m_requiresResponse; }
    State getState() const { return m_state; }
    void setState(State state) { m_state = state; }

    // Responses form a chain. Another thread may add them while the poster waits.
    void addResponse(const shared_ptr<CMessageResponse>& response);
    shared_ptr<CMessageResponse> getResponse() const;

private:
    int32_t m_messageType = 0;
    int32_t m_severity = 0;
    CClassID m_sourceID;
    bool m_requiresResponse = false;
    std::atomic<State> m_state{uninitialised};
    const int32_t m_messageID;
    mutable std::mutex m_responseLock;
    shared_ptr<CMessageResponse> m_response;
};

class CMessageResponse : public CMessage {
public:
    static constexpr CClassID classID = messageClassID(6);
    const CClassID& getClassID() const override { return classID; }
    // The response that follows this one in the chain is stored as this one's own response.
    shared_ptr<CMessageResponse> getNextResponse() const { return getResponse(); }
};

class CTextMessage : public CMessage {
public:
    static constexpr CClassID classID = messageClassID(2);
    const CClassID& getClassID() const override { return classID; }
    virtual CEDLWString getText() const { return m_text; }
    void setText(const CEDLWString& text) { m_text = text; }

protected:
    CEDLWString m_text;
};

// The text of this message names parameters between < and >: those that were set, or properties of the message itself.
class CParametricTextMessage : public CTextMessage {
public:
    static constexpr CClassID classID = messageClassID(3);
    const CClassID& getClassID() const override { return classID; }

    CEDLWString getText() const override;
    // Returns "<name>" for an unknown parameter.
    CEDLWString getParameter(const CEDLWString& name) const;
    void setParameter(const CEDLWString& name, const CEDLWString& value) { m_parameters[name] = value; }

    virtual CEDLString getSourceFunction() const { return {}; }
    virtual CEDLString getSourceFile() const { return {}; }
    virtual uint16_t getSourceLineNumber() const { return 0; }
    virtual uint32_t getProcessID() const { return 0; }
    virtual uint32_t getThreadID() const { return 0; }
    // Timestamps are seconds since 1970.
    virtual std::optional<int64_t> getCreationTimestamp() const { return {}; }
    virtual std::optional<int64_t> getPostedTimestamp() const { return {}; }

private:
    std::map<CEDLWString, CEDLWString> m_parameters;
};

class CTimestampedMessage : public CParametricTextMessage {
public:
    static constexpr CClassID classID = messageClassID(4);
    const CClassID& getClassID() const override { return classID; }
    CTimestampedMessage();
    int32_t post(CMessageHandler& handler) override;
    std::optional<int64_t> getCreationTimestamp() const override { return m_creationTime; }
    std::optional<int64_t> getPostedTimestamp() const override { return m_postedTime; }

private:
    int64_t m_creationTime;
    std::optional<int64_t> m_postedTime;
};

class CDiagnosticMessage : public CTimestampedMessage {
public:
    static constexpr CClassID classID = messageClassID(5);
    const CClassID& getClassID() const override { return classID; }

    CEDLString getSourceFunction() const override { return sourceFunction; }
    CEDLString getSourceFile() const override { return sourceFile; }
    uint16_t getSourceLineNumber() const override { return sourceLineNumber; }
    uint32_t getProcessID() const override { return processID; }
    uint32_t getThreadID() const override { return threadID; }

    CEDLString sourceFunction; // The names of function and file are UTF-8.
    CEDLString sourceFile;
    uint16_t sourceLineNumber = 0;
    uint32_t processID = 0;
    uint32_t threadID = 0;
};

} // namespace DIZ
