#include "dom/jobs/genericfilter.h"

#include "controller/edlclassfactory.h"
#include "controller/isession.h"

namespace DIZ {

namespace {

class CGenericFilterContext : public IFilterContext, public IRunnable {
public:
    explicit CGenericFilterContext(std::shared_ptr<IFilterImplementation> implementation)
        : m_implementation(std::move(implementation)) {}

    const CClassID& getClassID() const override { return m_implementation->getClassID(); }
    shared_ptr<IRunnable> getRunnable() override { return this; }
    bool prepare() override { return m_implementation->prepare(); }
    bool finish(int32_t result) override { return m_implementation->finish(result); }
    int32_t getErrorCode() override { return m_implementation->getErrorCode(); }
    CEDLWString getErrorMessage() override { return m_implementation->getErrorMessage(); }
    int32_t run() override { return m_implementation->run(); }

private:
    const std::shared_ptr<IFilterImplementation> m_implementation;
};

class CGenericFilter : public IGenericFilter {
public:
    const CClassID& getClassID() const override {
        return m_implementation ? m_implementation->getClassID() : IGenericFilter::classID;
    }
    bool setSession(const shared_ptr<ISession>& session) override {
        m_session = session;
        return true;
    }
    shared_ptr<IFilterContext> createContext(const CFilterLink& link) override {
        const std::shared_ptr<IFilterImplementation> implementation = m_implementation;
        if (!implementation || !implementation->accept(*this, link))
            return nullptr;
        return new CRCObjectSingle<CGenericFilterContext>(implementation);
    }
    shared_ptr<ISession> getSession() const override { return m_session; }
    void setImplementation(std::shared_ptr<IFilterImplementation> implementation) override {
        m_implementation = std::move(implementation);
    }
    IFilterImplementation* getImplementation() const override { return m_implementation.get(); }

private:
    shared_ptr<ISession> m_session;
    std::shared_ptr<IFilterImplementation> m_implementation;
};

} // namespace

shared_ptr<IGenericFilter> IGenericFilter::create() { return new CRCObjectSingle<CGenericFilter>; }

void registerGenericFilter(IEDLClassFactory& factory) {
    factory.registerCreateFunction(IGenericFilter::classID, createClass<CGenericFilter>);
}

} // namespace DIZ
