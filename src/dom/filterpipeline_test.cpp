/*
 * Tests how filters get their parameters and how a pipeline links them, with small implementations
 * of tickets and documents. Content maps a kind, name and namespace to a ticket node, and
 * CFilterParams reads its values from there. In the pipeline test the factory learns to make DOM,
 * Ticket and Catalog, so that the pipeline can put documents between its filters. A Filter notes
 * the documents that it is given and the parameter that it finds, and the test compares these
 * notes afterwards.
 */
#include "dom/filterpipeline.h"

#include "dom/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/domdocument.h"
#include "dom/domroots.h"
#include "dom/domtest.h"
#include "dom/filterparams.h"

#include "controller/litemessage.h"
#include "controller/messagehandler.h"
#include "controller/session.h"
#include "controller/textencoding.h"

#include <map>

namespace DIZ {
namespace {

// Job tickets as far as filters need them.
class Value : public IDOMJobTkValue {
public:
    explicit Value(PValue value = PValue()) : m_value(std::move(value)) {}
    const CClassID& getClassID() const override { return classid::CDOMJobTkValue; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkValue; }
    PValue getValue() const override { return m_value; }

private:
    PValue m_value;
};

// A ticket node with a fixed kind and name. What it holds hangs below it as a child node.
class Element : public IDOMJobTkNode {
public:
    Element(int32_t kind, const char16_t* name) : m_kind(kind), m_name(name) {}
    const CClassID& getClassID() const override { return classid::CDOMJobTkNode; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkNode; }
    int32_t getKind() const override { return m_kind; }
    CEDLWString getPrefixedName() const override { return m_name; }

private:
    int32_t m_kind;
    CEDLWString m_name;
};

// Parameters are found through the map alone, by kind, UTF-8 name and namespace; add doesn't
// append them to this node.
class Content : public IDOMJobTkContent {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTkContent; }
    eDOMNodeType getNodeType() const override { return eNodeJobTkContent; }
    shared_ptr<IDOMJobTkNode> findChild(int32_t kind, const CEDLWString& name, const CEDLString& uri) const override {
        // The map's keys hold UTF-8 names, so the wide name must be converted before the lookup.
        auto found = m_children.find({kind, dizWideToUtf8String(name), uri});
        return found == m_children.end() ? nullptr : found->second;
    }
    void add(int32_t kind, const char* name, std::string_view uri, const shared_ptr<IDOMNode>& value) {
        // The node's own name stays empty, because findChild goes by the key.
        shared_ptr<IDOMJobTkNode> child = new CRCObjectSingle<CDOMNodeSingle<Element>>(kind, u"");
        // A null value leaves the parameter without a child, and hasParameter must then report it
        // as absent.
        if (value)
            child->appendChild(value);
        // A second call with the same kind, name and namespace replaces the earlier node.
        m_children[{kind, name, CEDLString(uri)}] = child;
    }

private:
    std::map<std::tuple<int32_t, CEDLString, CEDLString>, shared_ptr<IDOMJobTkNode>> m_children;
};

shared_ptr<IDOMNode> value(PValue value) { return new CRCObjectSingle<CDOMNodeSingle<Value>>(std::move(value)); }

// The source's own namespace comes first and pipelineNamespace is the fallback. So "int" gives 1
// rather than 2, and "shared" is found although "own" lacks it.
TEST(FilterParams, readWhatTheTicketSays) {
    constexpr int32_t init = IDOMJobTkNode::eKindParameterInit, feature = IDOMJobTkNode::eKindFeature;
    shared_ptr<Content> content = new CRCObjectSingle<CDOMNodeSingle<Content>>;
    int target = 0;
    content->add(init, "int", "own", value(PValue(1)));
    content->add(init, "int", pipelineNamespace, value(PValue(2)));
    content->add(init, "shared", pipelineNamespace, value(PValue(u"YES")));
    content->add(init, "digits", "own", value(PValue(u"12.5x")));
    content->add(init, "real", "own", value(PValue(0.25)));
    content->add(init, "pointer", "own", value(PValue(static_cast<void*>(&target))));
    content->add(init, "none", "own", nullptr);
    // A feature's value is the name of the option below it, whereas a parameter has a value node
    // there.
    content->add(feature, "feature", "own",
                 new CRCObjectSingle<CDOMNodeSingle<Element>>(IDOMJobTkNode::eKindOption, u"psk:Chosen"));
    CFilterParams params;
    // Without a source, the given default comes back.
    EXPECT_EQ(params.getInt("int", 7), 7);
    params.setSource("own", content);

    EXPECT_EQ(params.getInt("int", 7), 1);
    EXPECT_TRUE(params.getBool("int", false));
    EXPECT_EQ(params.getString("int", ""), "1");
    EXPECT_TRUE(params.getBool("shared", false));
    // Text is read as a number up to the first character that doesn't fit, so 12.5x gives 12 or
    // 12.5. As a truth value it is false, even though the default here is true.
    EXPECT_EQ(params.getInt("digits", 7), 12);
    EXPECT_EQ(params.getDouble("digits", 7), 12.5);
    EXPECT_FALSE(params.getBool("digits", true));
    EXPECT_EQ(params.getString("real", ""), "0.250000");
    // A real number isn't cut to a whole one; the default is returned instead.
    EXPECT_EQ(params.getInt("real", 7), 7);
    EXPECT_EQ(params.getString("feature", ""), "psk:Chosen");
    EXPECT_EQ(params.getPointer("pointer", nullptr), &target);
    // A pointer survives the way through text. The entry is added after setSource, so the
    // parameters must see later changes of the content.
    content->add(init, "text", "own", value(PValue(dizUtf8ToWideString(params.getString("pointer", "")))));
    EXPECT_EQ(params.getPointer("text", nullptr), &target);
    EXPECT_FALSE(params.hasParameter("none"));
    EXPECT_FALSE(params.hasParameter("absent"));
    EXPECT_EQ(params.getWideString("absent", u"default"), u"default");
}

// A key is absent before it is set and again after it is removed.
TEST(FilterProperties, comeAndGo) {
    shared_ptr<CFilterProperties> properties = new CRCObjectSingle<CFilterProperties>;
    PValue value;
    EXPECT_FALSE(properties->getProperty("key", value));
    properties->setProperty("key", PValue(5));
    EXPECT_TRUE(properties->getProperty("key", value));
    EXPECT_EQ(value.getInt(), 5);
    properties->removeProperty("key");
    EXPECT_FALSE(properties->hasProperty("key"));
}

class DOM : public IDOM {
public:
    const CClassID& getClassID() const override { return classid::CDOM; }
    shared_ptr<IDOMContentRoot> getContentRoot() const override { return m_root; }
    // Null clears the root and makes the result false; setCatalog works alike.
    bool setContentRoot(const shared_ptr<IDOMContentRoot>& root) override { return bool(m_root = root); }
    shared_ptr<IDOMCatalog> getCatalog() const override { return m_catalog; }
    bool setCatalog(const shared_ptr<IDOMCatalog>& catalog) override { return bool(m_catalog = catalog); }

private:
    shared_ptr<IDOMContentRoot> m_root;
    shared_ptr<IDOMCatalog> m_catalog;
};

// Keeps just the content; owners are accepted and forgotten.
class Ticket : public IDOMJobTk {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTk; }
    void setOwner(IDOMJobTkOwner*) override {}
    void forgetOwner(IDOMJobTkOwner*) override {}
    shared_ptr<IDOMJobTkOwner> getOwner() const override { return nullptr; }
    void setContent(const shared_ptr<IDOMJobTkContent>& content) override { m_content = content; }
    shared_ptr<IDOMJobTkContent> getContent() const override { return m_content; }

private:
    shared_ptr<IDOMJobTkContent> m_content;
};

// Registers nothing: ids are 0, which means no object, and lookups fail.
class Catalog : public IDOMCatalog {
public:
    const CClassID& getClassID() const override { return classid::CDOMCatalog; }
    DOMid registerReference(uint32_t, uint32_t) override { return 0; }
    DOMid registerURI(const CEDLString&) override { return 0; }
    bool setObject(DOMid, const shared_ptr<IEDLObject>&) override { return false; }
    bool bindReference(DOMid, uint32_t, uint32_t) override { return false; }
    bool releaseObject(DOMid) override { return false; }
    bool getObject(DOMid, shared_ptr<IEDLObject>&) const override { return false; }
    bool getURI(DOMid, CEDLString&) const override { return false; }
    DOMid lookupURI(const CEDLString&, bool) override { return 0; }
    DOMid lookupReference(uint32_t, uint32_t, bool) override { return 0; }
    DOMid getIDAt(uint32_t) const override { return 0; }
    uint32_t getEntryCount() const override { return 0; }
    CEDLString formatReferenceURI(uint32_t, uint32_t) const override { return ""; }
};

// Finishes at once; notes how it was linked.
class Filter : public IFilter, public IFilterContext, public IRunnable {
public:
    static constexpr CClassID classID{1, 2, 3, 4};
    const CClassID& getClassID() const override { return classID; }
    // The assigned value is also the result, so a null session is refused.
    bool setSession(const shared_ptr<ISession>& session) override { return hasSession = bool(session); }
    shared_ptr<IFilterContext> createContext(const CFilterLink& given) override {
        // The test compares these raw pointers but doesn't follow them, as they don't keep the
        // documents alive.
        reads = given.previousDOM.get();
        writes = given.currentDOM.get();
        // The last filter has no document to write to, hence no ticket to read from, and its
        // parameter stays 0.
        if (given.currentDOM) {
            CFilterParams params;
            params.setSourceFromDOM("own", given.currentDOM);
            parameter = params.getInt("int", 0);
        }
        // The filter is its own context and runnable. The reference count is part of the object,
        // so a shared_ptr can be made from this. Null stands for a filter that refuses the link.
        return willing ? shared_ptr<IFilterContext>(this) : nullptr;
    }
    shared_ptr<IRunnable> getRunnable() override { return this; }
    bool finish(int32_t) override { return true; }
    int32_t getErrorCode() override { return 0; }
    CEDLWString getErrorMessage() override { return {}; }
    int32_t run() override { return 0; }

    bool hasSession = false, willing = true;
    const IDOM* reads = nullptr;
    const IDOM* writes = nullptr;
    int32_t parameter = 0;
};

class FilterPipeline : public DOMTest {};

// Three filters need two documents: first writes the one that middle reads, and middle writes the
// one that last reads. The first has nothing to read and the last nothing to write.
TEST_F(FilterPipeline, linksItsFilters) {
    // The factory must know these three classes before createJob can succeed.
    factory->registerCreateFunction(classid::CDOM, createClass<DOM>);
    factory->registerCreateFunction(classid::CDOMJobTk, createClass<Ticket>);
    factory->registerCreateFunction(classid::CDOMCatalog, createClass<Catalog>);
    auto session = createInstance<CSession>(factory, CSession::classID);
    auto pipeline = createInstance<CFilterPipeline>(factory, CFilterPipeline::classID);
    shared_ptr<Filter> first = new CRCObjectSingle<Filter>, middle = new CRCObjectSingle<Filter>,
                       last = new CRCObjectSingle<Filter>;
    pipeline->addFilter(first);
    // No job can be made without a session, nor, two lines on, with a session that has no factory.
    EXPECT_FALSE(pipeline->createJob(nullptr, nullptr));
    pipeline->setSession(session);
    EXPECT_FALSE(pipeline->createJob(nullptr, nullptr));
    session->setFactory(factory);
    pipeline->addFilter(middle);
    pipeline->addFilter(last);
    // The session reaches filters that were added before setSession as well as those added after
    // it.
    EXPECT_TRUE(first->hasSession && middle->hasSession);
    EXPECT_EQ(pipeline->getFilter(2), last);
    EXPECT_EQ(pipeline->getFilter(3), nullptr);

    shared_ptr<Content> content = new CRCObjectSingle<CDOMNodeSingle<Content>>;
    content->add(IDOMJobTkNode::eKindParameterInit, "int", "own", value(PValue(3)));
    // The filters are linked during createJob, so their notes can be checked before the job is
    // executed.
    auto job = pipeline->createJob(content, nullptr);
    ASSERT_TRUE(job);
    EXPECT_EQ(first->reads, nullptr);
    EXPECT_NE(first->writes, nullptr);
    EXPECT_EQ(middle->reads, first->writes);
    EXPECT_NE(middle->writes, first->writes);
    EXPECT_EQ(last->reads, middle->writes);
    EXPECT_EQ(last->writes, nullptr);
    // The content given to createJob is found through the document that the first filter writes.
    EXPECT_EQ(first->parameter, 3);
    EXPECT_TRUE(job->execute());

    // One filter that gives no context makes the whole job fail.
    last->willing = false;
    EXPECT_FALSE(pipeline->createJob(content, nullptr));
}

} // namespace
} // namespace DIZ
