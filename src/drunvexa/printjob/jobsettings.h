// The settings that the inputs for PCL5 and PCL XL have in common, and the base class of both.
#pragma once

#include "drunvexa/printjob/pjlparser.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/input.h"
#include "drunvexa/source.h"

#include "controller/edlerror.h"
#include "controller/values/pvalue.h"

namespace DrunVexa {

// Callers implement this if they know media that the language's own table doesn't.
class IMediaSizeResolver {
public:
    virtual ~IMediaSizeResolver() = default;
    // The media is a number or a name in lower case. The size, in 1/96 inch, comes in as the one that would be used.
    virtual void resolve(const DIZ::PValue& media, double& width, double& height) = 0;
};

// Settings apply to streams that are opened later. A job's own PJL header overrides the defaults of the setPjl
// functions.
class IPrintJobInput : public IInput {
public:
    // Raster operations are flattened at this many dots per inch.
    virtual void setResolution(int32_t resolution) = 0;
    virtual void setFlattenRops(bool flatten) = 0;

    virtual void setPjlPaper(const CEDLString& name) = 0; // empty: none
    virtual void setPjlLandscape(bool landscape) = 0;
    virtual void setPjlCopies(uint32_t copies) = 0;
    virtual void setPjlDuplex(bool duplex) = 0;
    virtual void setPjlShortEdgeBinding(bool shortEdge) = 0;
    virtual void setPjlManualFeed(bool manualFeed) = 0;
    // Replaces all these defaults by a copy of the parser's statements.
    virtual void setPjlParser(const shared_ptr<IPJLParser>& parser) = 0;

    // In single-job mode the stream must be open and stand behind the header of one job. Once the job is known to its
    // end, the stream stands behind it.
    virtual void setSingleJob(bool singleJob) = 0;
    // The input doesn't own the resolver, which must outlive all that is opened with it.
    virtual void setMediaSizeResolver(IMediaSizeResolver* resolver) = 0;
};

struct CPrintJobSettings {
    int32_t resolution = 600;
    bool flattenRops = true;
    bool singleJob = false;
    uint32_t lastPage = UINT32_MAX;
    IMediaSizeResolver* mediaSizeResolver = nullptr;
    shared_ptr<CPjlParser> pjlParser;
};

shared_ptr<IDocumentAssembly> makeJobAssembly(const shared_ptr<CDrunVexa>& root, const shared_ptr<ISource>& source,
                                              const shared_ptr<IProgressMonitor>& monitor);
shared_ptr<DIZ::IInputStream> makeJobFileStream(const shared_ptr<CDrunVexa>& root, const CEDLString& path);
CPrintJobSettings makeDefaultJobSettings(const shared_ptr<CDrunVexa>& root);

// Interface derives from IPrintJobInput. A language adds createSource and its own setters.
template<class Interface> class CPrintJobInput : public Interface {
public:
    CPrintJobInput(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor), m_settings(makeDefaultJobSettings(root)) {}

    shared_ptr<IDocumentAssembly> open(const shared_ptr<DIZ::IInputStream>& stream) override {
        if (!stream)
            DIZ::throwError(DIZ::errBadArguments);
        return makeJobAssembly(m_root, createSource(stream), m_monitor);
    }
    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override {
        return open(makeJobFileStream(m_root, path));
    }

    void setResolution(int32_t resolution) override {
        if (resolution <= 0)
            DIZ::throwError(DIZ::errBadArguments);
        m_settings.resolution = resolution;
    }
    void setFlattenRops(bool flatten) override { m_settings.flattenRops = flatten; }
    void setPjlPaper(const CEDLString& name) override {
        if (name.empty())
            m_settings.pjlParser->removeAttributes("SET", "PAPER");
        else
            m_settings.pjlParser->setPaper(name);
    }
    void setPjlLandscape(bool landscape) override { m_settings.pjlParser->setOrientation(landscape); }
    void setPjlCopies(uint32_t copies) override { m_settings.pjlParser->setCopies(copies); }
    void setPjlDuplex(bool duplex) override { m_settings.pjlParser->setDuplex(duplex); }
    void setPjlShortEdgeBinding(bool shortEdge) override { m_settings.pjlParser->setBinding(shortEdge); }
    void setPjlManualFeed(bool manualFeed) override { m_settings.pjlParser->setManualFeed(manualFeed); }
    void setPjlParser(const shared_ptr<IPJLParser>& parser) override {
        const shared_ptr<CPjlParser> own = DIZ::dynamicCast<CPjlParser>(parser);
        if (!own)
            DIZ::throwError(DIZ::errUndefined);
        m_settings.pjlParser = own->copyState();
    }
    void setLastPage(uint32_t page) override { m_settings.lastPage = page; }
    void setSingleJob(bool singleJob) override { m_settings.singleJob = singleJob; }
    void setMediaSizeResolver(IMediaSizeResolver* resolver) override { m_settings.mediaSizeResolver = resolver; }

protected:
    virtual shared_ptr<ISource> createSource(const shared_ptr<DIZ::IInputStream>& stream) = 0;

    shared_ptr<CDrunVexa> m_root;
    shared_ptr<IProgressMonitor> m_monitor;
    CPrintJobSettings m_settings;
};

} // namespace DrunVexa
