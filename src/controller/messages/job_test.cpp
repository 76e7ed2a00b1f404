/*
 * Checks how a job shares out steps, reports failures, delivers messages and stops. Its contexts
 * log an "s" for each step and " finish" with the result they are given, so that a test reads
 * order and outcome from one string. The fixture sets up a factory, a session and a job for each
 * test, and some tests replace the job to start afresh.
 */
#include "controller/messages/job.h"

#include "controller/edlclassfactory.h"
#include "controller/session.h"
#include "controller/messages/messagehandler.h"
#include "controller/messages/litemessage.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdlib.h>

using namespace DIZ;

namespace {

// Takes a number of steps, then finishes or does something else.
class CStepper : public IFilterContext, public IRunnable {
public:
    explicit CStepper(
        int steps, std::function<int32_t()> last = [] { return 0; })
        : m_steps(steps), m_last(last) {}
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    // The stepper is its own runnable. Wrapping `this` again is sound because the count lives in
    // the object.
    shared_ptr<IRunnable> getRunnable() override { return this; }
    bool finish(int32_t result) override {
        log += " finish" + std::to_string(result);
        return true;
    }
    // The case in which a step returns -1 expects this code back from getStatus.
    int32_t getErrorCode() override { return errDTD; }
    CEDLWString getErrorMessage() override { return u"a step failed"; }
    int32_t run() override {
        log += "s";
        // With 5 steps, the first four return 7, which stands for more to do, and the fifth
        // returns what m_last gives.
        return --m_steps ? 7 : m_last();
    }
    std::string log;

private:
    int m_steps;
    std::function<int32_t()> m_last;
};

class Job : public testing::Test {
protected:
    shared_ptr<CStepper> add(uint32_t id, shared_ptr<CStepper> context) {
        job->addContext({id, 0, 0, 0}, context);
        return context;
    }
    // Gives the number passed to add for the context that ended the job, or 0 when none did.
    uint32_t endedBy() {
        CClassID id;
        job->getStatus(&id);
        return id.words[0];
    }
    // The order of these members matters: the session uses the factory without owning it, and the
    // job needs the session. They are destroyed in reverse.
    std::unique_ptr<IEDLMetaFactory> metaFactory = createMetaFactory();
    shared_ptr<CSession> session = makeSession();
    shared_ptr<CJob> job = new CRCObjectSingle<CJob>(session);

private:
    shared_ptr<CSession> makeSession() {
        auto made = createInstance<CSession>(metaFactory->getClassFactory(1, 0, 0, false), CSession::classID);
        made->setFactory(metaFactory->getClassFactory(1, 0, 0, false));
        return made;
    }
};

} // namespace

TEST_F(Job, runsItsContextsInTurn) {
    EXPECT_FALSE(job->execute()); // there is nothing to do
    auto first = add(1, new CRCObjectSingle<CStepper>(5)), second = add(2, new CRCObjectSingle<CStepper>(5));
    // A limit of 1 allows two passes, so each of the two contexts takes two steps.
    EXPECT_EQ(job->run(1), 7);
    EXPECT_EQ(first->log + second->log, "ssss");
    EXPECT_EQ(job->run(0), 0);
    EXPECT_EQ(second->log, "sssss finish0");
    EXPECT_EQ(job->getStatus(), 0);
    EXPECT_EQ(job->getErrorMessage(), u"No error");
    job->rethrowError();
}

// In the first pass the good context finishes and the other two take a step. In the second, the
// idle one steps again and the bad one reaches its last step and fails. Hence one "s" for the
// first and two for the others, and all three are told -1.
TEST_F(Job, tellsWhatWentWrong) {
    struct {
        std::function<int32_t()> last;
        int32_t status;
        const char16_t* message;
    } cases[] = {
        {[] { return -1; }, errDTD, u"a step failed"},
        {[]() -> int32_t { throw CEDLError(errPageNotFound, nullptr, 0); }, errPageNotFound,
         u"The given page was not found in a document"},
        {[]() -> int32_t { throw std::bad_alloc(); }, errOutOfMemory, nullptr},
        {[]() -> int32_t { throw 1; }, errUndefined, u"a step failed"},
    };
    for (const auto& c : cases) {
        job = new CRCObjectSingle<CJob>(session);
        auto good = add(1, new CRCObjectSingle<CStepper>(1)), idle = add(2, new CRCObjectSingle<CStepper>(9));
        auto bad = add(3, new CRCObjectSingle<CStepper>(2, c.last));
        EXPECT_FALSE(job->execute());
        EXPECT_EQ(good->log, "s finish-1");
        EXPECT_EQ(idle->log, "ss finish-1");
        EXPECT_EQ(bad->log, "ss finish-1");
        EXPECT_EQ(job->getStatus(), c.status);
        EXPECT_EQ(endedBy(), 3u);
        // A null message means that the text isn't checked for this case.
        if (c.message) {
            EXPECT_EQ(job->getErrorMessage(), c.message);
        }
        if (c.status == errPageNotFound) {
            EXPECT_THROW(job->rethrowError(), CEDLError);
        }
        if (c.status == errUndefined) {
            EXPECT_THROW(job->rethrowError(), int);
        }
    }
}

TEST_F(Job, deliversMessagesAfterEachStep) {
    static int delivered;
    delivered = 0;
    auto handler = session->getMessageHandler();
    handler->subscribe(
        {}, [](CClassID, CMessage&) { return ++delivered; }, 0, {}, 0);
    CMessageClassParams params;
    params.messageType = 1;
    auto message = handler->createMessage(&params);
    // The comma makes the step return 0 after posting, so the context finishes in its only step.
    add(1, new CRCObjectSingle<CStepper>(1, [&] { return message->post(*handler), 0; }));
    EXPECT_TRUE(job->execute());
    EXPECT_EQ(delivered, 1);
}

TEST_F(Job, stopsWhenToldTo) {
    auto context = add(1, new CRCObjectSingle<CStepper>(5));
    // The request is seen before the first step, so the log has no "s", and no context is recorded
    // as the one that ended the job.
    job->abort();
    EXPECT_EQ(job->run(0), -1);
    EXPECT_EQ(context->log, " finish-1");
    EXPECT_EQ(job->getStatus(), errAborted);
    EXPECT_EQ(endedBy(), 0u);

    char folder[] = "/tmp/vexatestXXXXXX"; // the signal is not for other jobs of this user
    ASSERT_NE(mkdtemp(folder), nullptr);
    const platform::scoped_environment runtime("XDG_RUNTIME_DIR", folder);
    platform::named_signal signal;
    ASSERT_TRUE(signal.create(platform::abort_job_signal));
    // The job opens the signal in its constructor, so it must be made after the signal exists.
    job = new CRCObjectSingle<CJob>(session);
    context = add(1, new CRCObjectSingle<CStepper>(5));
    add(2, new CRCObjectSingle<CStepper>(5));
    signal.set();
    // Each run stops after one step and starts again at index 0, so both steps fall to the first
    // context and the second gets none.
    EXPECT_EQ(job->run(0), 7);
    EXPECT_EQ(job->run(0), 7);
    EXPECT_EQ(context->log, "ss");
    signal.reset();
    // With the signal reset, the same job goes on from where it stopped and finishes.
    EXPECT_EQ(job->run(0), 0);
    platform::named_signal::remove(platform::abort_job_signal);
    platform::remove_directory(folder);
}
