// Both kinds of messages, from their making to their delivery.
#include "controller/edlclassfactory.h"
#include "controller/isession.h"
#include "controller/messages/litemessage.h"
#include "controller/messages/messagehandler.h"
#include "controller/streams/tempstore.h"

#include <gtest/gtest.h>

#include <thread>

using namespace DIZ;

namespace {

class CFactorySession : public ISession {
public:
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool setFactory(IEDLClassFactory*) override { return false; }
    IEDLClassFactory* getFactory() override { return m_metaFactory->getClassFactory(1, 0, 0, false); }
    shared_ptr<CMessageHandler> getMessageHandler() override { return nullptr; }
    shared_ptr<CLiteMessageHandler> getLiteMessageHandler() override { return nullptr; }
    bool setTempDirectory(const CEDLString&) override { return false; }
    bool getTempDirectory(CEDLString&) override { return false; }
    bool setSecondDirectory(const CEDLString&) override { return false; }
    bool getSecondDirectory(CEDLString&) override { return false; }
    shared_ptr<IEDLTempStore> getTempStore() override { return nullptr; }

private:
    std::unique_ptr<IEDLMetaFactory> m_metaFactory = createMetaFactory();
};

std::string seen; // who was called

template<char name, int answer> int32_t note(CClassID, CMessage&) {
    seen += name;
    return answer;
}

int32_t noteContext(CLiteMessage& message) {
    seen += *static_cast<const char*>(message.getUserData());
    return 0;
}
int32_t handle(CLiteMessage& message) {
    noteContext(message);
    return 1;
}
int32_t fail(CLiteMessage& message) {
    noteContext(message);
    throw 1;
}

class Messages : public testing::Test {
protected:
    void SetUp() override {
        seen.clear();
        handler->attachSession(session.get());
        liteHandler->attachSession(session.get());
    }
    shared_ptr<CMessage> make(int32_t type, int32_t severity, bool requiresResponse = false) {
        CMessageClassParams params;
        params.messageType = type;
        params.severity = severity;
        params.sourceID = {9, 9, 9, 9};
        params.requiresResponse = requiresResponse;
        return handler->createMessage(&params);
    }
    shared_ptr<ISession> session = new CRCObjectSingle<CFactorySession>;
    shared_ptr<CMessageHandler> handler = new CRCObjectSingle<CMessageHandler>;
    shared_ptr<CLiteMessageHandler> liteHandler = new CRCObjectSingle<CLiteMessageHandler>;
};

} // namespace

TEST_F(Messages, reachThoseWhoAskedForThem) {
    handler->subscribe({1, 0, 0, 0}, note<'a', 0>, 0, {}, 0);
    handler->subscribe({2, 0, 0, 0}, note<'b', 0>, 3, {}, 2);
    handler->subscribe({2, 0, 0, 0}, note<'c', 1>, 3, {9, 9, 9, 9}, 0);
    handler->subscribe({3, 0, 0, 0}, note<'d', 0>, 3, {}, 0);
    auto one = make(1, 2), two = make(3, 2), three = make(3, 1);
    for (const auto& message : {one, two, three})
        EXPECT_EQ(message->post(*handler), message->getMessageID());
    EXPECT_EQ(seen, "");
    handler->processMessages();
    EXPECT_EQ(seen, "aabcac");
    EXPECT_EQ(one->getState(), CMessage::delivering);
    EXPECT_EQ(two->getState(), CMessage::finished);

    handler->unsubscribe({2, 0, 0, 0});
    EXPECT_EQ(handler->getSubscriptions().size(), 2u);
    EXPECT_EQ(handler->createMessage(nullptr), nullptr);
    EXPECT_EQ(make(7, 0), nullptr);
    for (int32_t type = 1; type <= 6; ++type)
        EXPECT_EQ(make(type, 0)->getClassID(), messageClassID(uint32_t(type)));
    shared_ptr<CMessage> raw = new CRCObjectSingle<CMessage>;
    EXPECT_EQ(raw->post(*handler), 0);
}

TEST_F(Messages, waitForTheirResponses) {
    handler->subscribe({1, 0, 0, 0}, note<'a', 1>, 0, {}, 0);
    auto message = make(1, 0, true);
    int32_t id = message->post(*handler);
    EXPECT_FALSE(handler->waitForResponse(id, 0));
    EXPECT_FALSE(handler->waitForResponse(id, 5));
    shared_ptr<CMessageResponse> first = new CRCObjectSingle<CMessageResponse>,
                                 second = new CRCObjectSingle<CMessageResponse>;
    std::thread answer([&] {
        message->addResponse(first);
        message->addResponse(second);
    });
    EXPECT_TRUE(handler->waitForResponse(id, 10000));
    answer.join();
    EXPECT_EQ(message->getResponse(), first);
    EXPECT_EQ(first->getNextResponse(), second);

    handler->processMessages();
    EXPECT_EQ(message->getState(), CMessage::waiting);
    EXPECT_FALSE(handler->waitForResponse(id, 100));
    EXPECT_TRUE(handler->cancelMessage(id));
    EXPECT_EQ(message->getState(), CMessage::finished);
    EXPECT_FALSE(handler->cancelMessage(id));
}

TEST_F(Messages, fillInTheirText) {
    auto message = dynamicCast<CDiagnosticMessage>(make(5, 4));
    ASSERT_TRUE(message);
    message->setParameter(u"name", u"value");
    message->setParameter(u"odd", u"<name>");
    message->sourceFile = "file";
    message->sourceLineNumber = 12;
    struct {
        const char16_t *text, *expected;
    } cases[] = {
        {u"plain", u"plain"},
        {u"<DIZMessageType>:<unknown>:<name>", u"5:<unknown>:value"},
        {u"<odd><name><>", u"<odd>value<>"},
        {u"open <name", u"open <name"},
        {u"<MessageSource>|<MessageDetails>|", u"file12||"},
    };
    for (auto c : cases) {
        message->setText(c.text);
        EXPECT_EQ(message->getText(), c.expected);
    }
    EXPECT_TRUE(message->getCreationTimestamp());
    message->post(*handler);
    EXPECT_TRUE(message->getPostedTimestamp());
    const auto plain = dynamicCast<CTextMessage>(make(2, 0)), sourceless = dynamicCast<CTextMessage>(make(3, 0));
    plain->setText(u"<ProcessID>");
    EXPECT_EQ(plain->getText(), u"<ProcessID>");
    sourceless->setText(u"<CreationTimestamp>|<MessageSource>|<ProcessID>|<ThreadID>|<PostedTimestamp>");
    EXPECT_EQ(sourceless->getText(), u"|0|0|0|");
    message->setText(u"<MessageDetails>");
    EXPECT_GT(message->getText().size(), 12u);
}

TEST_F(Messages, ofTheLightKindAreDeliveredAtOnce) {
    CClassParams none;
    char a = 'a', b = 'b', c = 'c';
    EXPECT_TRUE(liteHandler->subscribe(14, noteContext, &a));
    EXPECT_FALSE(liteHandler->subscribe(14, noteContext, &a));
    EXPECT_FALSE(liteHandler->subscribe(14, nullptr, &a));
    EXPECT_TRUE(liteHandler->subscribe(14, fail, &b));
    EXPECT_TRUE(liteHandler->subscribe(14, noteContext, &b));
    EXPECT_TRUE(liteHandler->subscribe(14, handle, &c));
    EXPECT_TRUE(liteHandler->subscribe(14, noteContext, &c));
    auto message = liteHandler->createMessage(14, &none);
    ASSERT_TRUE(dynamicCast<CEDLOutputFromEncryptedSourceMessage>(message));
    EXPECT_TRUE(dynamicCast<CEDLOutputFromEncryptedSourceMessage>(message)->denyOutput);
    liteHandler->postMessage(message);
    EXPECT_EQ(seen, "abbc");
    EXPECT_EQ(message->getState(), 3);
    liteHandler->unsubscribe(14, noteContext, nullptr);
    liteHandler->unsubscribe(14, fail, &a);
    liteHandler->postMessage(message);
    liteHandler->postMessage(nullptr);
    EXPECT_EQ(seen, "abbcbbc");
}

TEST_F(Messages, refuseForeignRecords) {
    CClassParams none;
    EXPECT_EQ(liteHandler->createMessage(1003, nullptr), nullptr);
    for (uint32_t type : {9, 17, 19, 1001, 1005})
        EXPECT_EQ(liteHandler->createMessage(type, &none)->getState(), 0) << type;

    CTSCGetMessageClassParams params;
    params.pageIndex = 5;
    auto request = dynamicCast<CTSCGetMessage>(liteHandler->createMessage(1005, &params));
    ASSERT_TRUE(request);
    EXPECT_EQ(request->pageIndex, 5);
    EXPECT_EQ(request->status, CTSCGetMessage::pending);
}
