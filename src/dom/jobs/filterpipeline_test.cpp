#include "dom/jobs/filterpipeline.h"

#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/jobs/domjobtk.h"
#include "dom/nodes/domroots.h"
#include "dom/domtest.h"
#include "dom/jobs/filterparams.h"

#include "controller/messages/litemessage.h"
#include "controller/messages/messagehandler.h"
#include "controller/session.h"
#include "controller/text/textencoding.h"

namespace DIZ {
namespace {

class FilterParams : public DOMTest {
protected:
    template<class T> shared_ptr<T> make(const CClassID& id, typename T::Data data) {
        return createFromRecord<T>(factory, id, data);
    }
    shared_ptr<IDOMNode> value(PValue value) {
        IDOMJobTkValue::Data data;
        data.value = std::move(value);
        return make<IDOMJobTkValue>(classid::CDOMJobTkValue, data);
    }
    void add(IDOMJobTkNode::eKind kind, const char16_t* name, std::string_view uri, const shared_ptr<IDOMNode>& child) {
        CEDLString space(uri);
        if (!content->findNamespaceByUri(space))
            content->declareNamespace("p" + std::to_string(content->getNamespaceCount()), space);
        IDOMJobTkNode::Data data;
        data.name = content->makeQName(name, space);
        data.kind = kind;
        auto node = make<IDOMJobTkNode>(classid::CDOMJobTkNode, data);
        if (child)
            node->appendChild(child);
        content->appendChild(node);
    }
    shared_ptr<IDOMJobTkContent> content = createInstance<IDOMJobTkContent>(factory, classid::CDOMJobTkContent);
};

TEST_F(FilterParams, propertiesStayWithTheirPageModel) {
    const shared_ptr<CFilterProperties> properties = new CRCObjectSingle<CFilterProperties>;
    shared_ptr<IEDLObject> copy;
    EXPECT_FALSE(properties->init(nullptr) || properties->clone(copy, factory));
    EXPECT_EQ(properties->getClassID(), CFilterProperties::classID);
}

TEST_F(FilterParams, readWhatTheTicketSays) {
    constexpr auto init = IDOMJobTkNode::eKindParameterInit, feature = IDOMJobTkNode::eKindFeature;
    int target = 0;
    add(init, u"int", "own", value(PValue(1)));
    add(init, u"int", pipelineNamespace, value(PValue(2)));
    add(init, u"shared", pipelineNamespace, value(PValue(u"YES")));
    add(init, u"digits", "own", value(PValue(u"12.5x")));
    add(init, u"real", "own", value(PValue(0.25)));
    add(init, u"pointer", "own", value(PValue(static_cast<void*>(&target))));
    add(init, u"none", "own", nullptr);
    IDOMJobTkNode::Data chosen;
    chosen.name = {content->declareNamespace("psk", "keywords"), u"Chosen"};
    chosen.kind = IDOMJobTkNode::eKindOption;
    add(feature, u"feature", "own", make<IDOMJobTkNode>(classid::CDOMJobTkNode, chosen));
    CFilterParams params;
    EXPECT_EQ(params.getInt("int", 7), 7);
    params.setSource("own", content);

    EXPECT_EQ(params.getInt("int", 7), 1);
    EXPECT_TRUE(params.getBool("int", false));
    EXPECT_EQ(params.getString("int", ""), "1");
    EXPECT_TRUE(params.getBool("shared", false));
    EXPECT_EQ(params.getInt("digits", 7), 12);
    EXPECT_EQ(params.getDouble("digits", 7), 12.5);
    EXPECT_FALSE(params.getBool("digits", true));
    EXPECT_EQ(params.getString("real", ""), "0.250000");
    EXPECT_EQ(params.getInt("real", 7), 7);
    EXPECT_EQ(params.getString("feature", ""), "Chosen");
    EXPECT_EQ(params.getPointer("pointer", nullptr), &target);
    add(init, u"text", "own", value(PValue(dizUtf8ToWideString(params.getString("pointer", "")))));
    EXPECT_EQ(params.getPointer("text", nullptr), nullptr);
    EXPECT_FALSE(params.hasParameter("none"));
    EXPECT_FALSE(params.hasParameter("absent"));
    EXPECT_EQ(params.getWideString("absent", u"default"), u"default");
}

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

// Finishes at once; notes how it was linked.
class Filter : public IFilter, public IFilterContext, public IRunnable {
public:
    static constexpr CClassID classID{1, 2, 3, 4};
    const CClassID& getClassID() const override { return classID; }
    bool setSession(const shared_ptr<ISession>& session) override { return hasSession = bool(session); }
    shared_ptr<IFilterContext> createContext(const CFilterLink& given) override {
        reads = given.previousDOM.get();
        writes = given.currentDOM.get();
        if (given.currentDOM) {
            CFilterParams params;
            params.setSourceFromDOM("own", given.currentDOM);
            parameter = params.getInt("int", 0);
        }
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

class FilterPipeline : public FilterParams {};

TEST_F(FilterPipeline, linksItsFilters) {
    auto session = createInstance<CSession>(factory, CSession::classID);
    auto pipeline = createInstance<CFilterPipeline>(factory, CFilterPipeline::classID);
    shared_ptr<Filter> first = new CRCObjectSingle<Filter>, middle = new CRCObjectSingle<Filter>,
                       last = new CRCObjectSingle<Filter>;
    pipeline->addFilter(first);
    EXPECT_FALSE(pipeline->createJob(nullptr, nullptr));
    pipeline->setSession(session);
    EXPECT_FALSE(pipeline->createJob(nullptr, nullptr));
    session->setFactory(factory);
    pipeline->addFilter(middle);
    pipeline->addFilter(last);
    EXPECT_TRUE(first->hasSession && middle->hasSession);
    EXPECT_EQ(pipeline->getFilter(2), last);
    EXPECT_EQ(pipeline->getFilter(3), nullptr);

    add(IDOMJobTkNode::eKindParameterInit, u"int", "own", value(PValue(3)));
    auto job = pipeline->createJob(content, nullptr);
    ASSERT_TRUE(job);
    EXPECT_EQ(first->reads, nullptr);
    EXPECT_NE(first->writes, nullptr);
    EXPECT_EQ(middle->reads, first->writes);
    EXPECT_NE(middle->writes, first->writes);
    EXPECT_EQ(last->reads, middle->writes);
    EXPECT_EQ(last->writes, nullptr);
    EXPECT_EQ(first->parameter, 3);
    EXPECT_TRUE(job->execute());

    last->willing = false;
    EXPECT_FALSE(pipeline->createJob(content, nullptr));
}

} // namespace
} // namespace DIZ
