/*
 * Connects the package reader to the filter pipeline. The filter takes a session first;
 * createContext then reads the job's parameters, sets up a provider, and builds a reader and a
 * writer on top of it. The resulting context owns the writer and is also the runnable: the
 * pipeline calls run again and again, and each call takes the writer one step further. Pause and
 * resume messages only flip a flag that run looks at. Setup problems give a null context and a
 * debug message, while a CEDLError thrown by a step is kept for the caller to query.
 */
#include "drunvexa/xpsin/xpsinfilter.h"

#include "drunvexa/xpsin/domwriter.h"

#include "controller/hostservices.h"
#include "dom/documents/domcatalog.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/domroots.h"
#include "dom/jobs/filterparams.h"
#include "dom/jobs/filterpipeline.h"

#include <cstdio>

namespace DIZ {

namespace {

constexpr uint32_t pauseEvent = 1003, resumeEvent = 1004;

class CXPSInFilterContext : public IFilterContext, public IRunnable {
public:
    static constexpr CClassID classID{0x0ac8e229, 0x71a7444f, 0x99efe4c0, 0xfaf4532a};

    CXPSInFilterContext(const shared_ptr<ISession>& session, std::unique_ptr<CDOMWriter> writer)
        : m_messages(session->getLiteMessageHandler()), m_writer(std::move(writer)) {
        m_messages->subscribe(pauseEvent, onPauseOrResume, this);
        m_messages->subscribe(resumeEvent, onPauseOrResume, this);
    }
    // The qualified name makes plain that no override is called during destruction. If finish has
    // run before, resetting the empty writer does nothing.
    ~CXPSInFilterContext() override { CXPSInFilterContext::finish(0); }

    const CClassID& getClassID() const override { return classID; }
    shared_ptr<IRunnable> getRunnable() override { return this; }

    // Returns 1 while there is more to do, 0 when done and -1 after an error. Once finish has
    // dropped the writer, the stored error alone decides between 0 and -1.
    int32_t run() override {
        if (!m_writer)
            return m_error.getErrorCode() ? -1 : 0;
        try {
            // While paused, the writer isn't touched and the answer is 1, so the job doesn't look
            // finished.
            return m_paused || m_writer->step() ? 1 : 0;
        } catch (const CEDLError& error) {
            // The error is kept so that getErrorCode, getErrorMessage and rethrowError can give it
            // out later.
            m_error = error;
            return -1;
        }
    }
    // The subscriptions carry a raw pointer to this object, so they must end before it goes.
    bool finish(int32_t) override {
        m_writer.reset();
        m_messages->unsubscribe(pauseEvent, onPauseOrResume, this);
        m_messages->unsubscribe(resumeEvent, onPauseOrResume, this);
        return true;
    }

    int32_t getErrorCode() override { return m_error.getErrorCode(); }
    CEDLWString getErrorMessage() override { return m_error.getFormattedMessage(getDIZErrorMessage(getErrorCode())); }
    void rethrowError() override {
        if (getErrorCode())
            throw m_error;
    }

private:
    // Serves both subscriptions: event 1003 sets the flag and 1004 clears it. The user data is the
    // pointer given to subscribe.
    static int32_t onPauseOrResume(CLiteMessage& message) {
        static_cast<CXPSInFilterContext*>(message.getUserData())->m_paused = message.getType() == int32_t(pauseEvent);
        return 0;
    }

    const shared_ptr<CLiteMessageHandler> m_messages;
    std::unique_ptr<CDOMWriter> m_writer; // until the job ends
    // Atomic, so that a message may arrive on another thread while run reads the flag.
    std::atomic<bool> m_paused{false};
    CEDLError m_error;
};

// A nullptr_t converts to whichever pointer type the caller returns, so one helper serves both
// makeProvider and createContext.
std::nullptr_t refuseJob(const char* reason) {
    dizDebugMessage("DIZ::CXPSInFilterContext::init", reason);
    return nullptr;
}

shared_ptr<IXPSDocProvider> makeProvider(const shared_ptr<ISession>& session, const CFilterParams& params) {
    IEDLClassFactory* factory = session->getFactory();
    CClassID classID;
    const bool known = factory->lookupClassID(params.getString("xpsprovider", ""), classID);
    // An unknown name and a class that can't be created end in the same refusal.
    const auto provider = known ? createInstance<IXPSDocProvider>(factory, classID) : nullptr;
    if (!provider)
        return refuseJob("xps_in: valid xpsprovider must be specified!");
    IXPSDocProvider::Data data;
    data.input = dynamicCast<IInputStream>(params.getObject("xpsprovider_input", nullptr));
    if (!data.input)
        return refuseJob("xps_in: xpsprovider_input parameter is not set!");
    data.owner = session;
    data.readNotification = reinterpret_cast<ReadNotification>(params.getPointer("xpsprovider_readnotify", nullptr));
    data.readContext = params.getPointer("xpsprovider_readcontext", nullptr);
    // The provider is handed out only after init has accepted the input, so callers get a ready
    // one or null.
    if (!provider->init(&data))
        return refuseJob("xps_in: unable to initialize xpsprovider!");
    return provider;
}

// A single number stands for that page and all that follow.
std::optional<XPSPageRange> readPageRange(const CFilterParams& params) {
    XPSPageRange range;
    // When both parameters are present, the pages to include win and the others aren't read.
    range.include = params.hasParameter("xpsin_includepages");
    const CEDLString text = params.getString(range.include ? "xpsin_includepages" : "xpsin_excludepages", "");
    int first = 0, last = -1;
    // "2,5" gives 2 and 5; "3" leaves last at -1, which becomes 4294967295 below and so has no
    // practical end. Empty or unreadable text means no range at all. Nine characters at most per
    // number keep the values within an int.
    if (std::sscanf(text.c_str(), "%9d,%9d", &first, &last) < 1)
        return std::nullopt;
    range.first = uint32_t(first);
    range.last = uint32_t(last);
    return range;
}

CDOMWriter::PageMode readPageMode(const CFilterParams& params) {
    // xpsin_pagemode takes precedence when both modes are switched on.
    if (params.getBool("xpsin_pagemode", false))
        return CDOMWriter::PageMode::pageRequests;
    return params.getBool("tscin_pagemode", false) ? CDOMWriter::PageMode::getMessages : CDOMWriter::PageMode::all;
}

class CXPSInFilter : public IFilter {
public:
    const CClassID& getClassID() const override { return xpsInFilterClassID; }
    bool setSession(const shared_ptr<ISession>& session) override {
        m_session = session;
        return true;
    }

    // Needs setSession to have been called. The output DOM and the catalog are checked before a
    // provider is created, so a job with nowhere to write opens no input.
    shared_ptr<IFilterContext> createContext(const CFilterLink& link) override {
        if (!m_session || !m_session->getFactory())
            return refuseJob("xps_in: m_pFactory = 0 on init!");
        const shared_ptr<IDOMContentRoot> output = link.currentDOM ? link.currentDOM->getContentRoot() : nullptr;
        if (!output || !link.catalog)
            return refuseJob("xps_in: output DOM is incorrectly setup!");
        CFilterParams params;
        // Has to come before makeProvider and the option readers, which all draw on these
        // parameters.
        params.setSourceFromDOM(xpsInFilterNamespace, link.currentDOM);
        const shared_ptr<IXPSDocProvider> provider = makeProvider(m_session, params);
        if (!provider)
            return nullptr;

        CDOMWriter::Options options;
        options.pageMode = readPageMode(params);
        options.processAnnotations = params.getBool("processannotations", false);
        options.needsPages = provider->getProviderType() == IXPSDocProvider::eRelationshipWalk;
        auto reader = std::make_unique<CXPSReader>(m_session, provider, link.catalog, params.getBool("openxps", false),
                                                   readPageRange(params));
        // Ownership runs in a chain: the context holds the writer, and the writer takes over the
        // reader.
        return new CRCObjectSingle<CXPSInFilterContext>(
            m_session, std::make_unique<CDOMWriter>(m_session, std::move(reader), output, options));
    }

private:
    shared_ptr<ISession> m_session;
};

} // namespace

void registerXPSInFilter(IEDLClassFactory& factory) {
    factory.registerCreateFunction(xpsInFilterClassID, createClass<CXPSInFilter>);
}

} // namespace DIZ
