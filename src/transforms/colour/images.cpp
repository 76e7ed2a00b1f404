// Converts images, by filters that do their work when the rows are read.
#include "transforms/colour/route.h"

#include "common/support/simplecolor.h"
#include "controller/isession.h"
#include "dom/domclassid.h"
#include "drun/storedimage.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// An image as the innermost one and all filters over it, so that new filters can replace the last.
class CFilterChain {
public:
    // Walks from the outermost wrapper inwards and stops at the first image that is neither cached
    // nor filtered. Caches between filters are dropped, but one directly around the innermost
    // image stays, because m_base moves only when a filtered image is unwrapped.
    CFilterChain(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image) : m_factory(factory), m_base(image) {
        for (shared_ptr<IDOMImage> current = image;;) {
            if (const auto cached = dynamicCast<IDOMCachedImage>(current)) {
                current = cached->getSourceImage();
            } else if (const auto filtered = dynamicCast<IDOMFilteredImage>(current)) {
                // Inner filters run first, so they go in front of those already gathered: outer
                // [C] over inner [A, B] gives [A, B, C].
                for (uint32_t i = 0; i < filtered->getFilterCount(); ++i)
                    m_filters.insert(i, filtered->getFilter(i));
                m_base = current = filtered->getSourceImage();
            } else {
                break;
            }
        }
    }

    void append(const shared_ptr<IDOMImageFilter>& filter) { m_filters.push_back(filter); }
    bool removeLastIf(const CClassID& kind) {
        const bool matches = !m_filters.empty() && m_filters.back()->getClassID() == kind;
        if (matches)
            m_filters.pop_back();
        return matches;
    }
    // A label directly before this one has no effect on the samples, so it is replaced and
    // repeated hops don't pile up labels.
    void relabel(const shared_ptr<IDOMColorSpace>& space) {
        removeLastIf(classid::CDOMImageColorSpaceSubstitutionFilter);
        append(IDOMImageColorSpaceSubstitutionFilter::create(m_factory, space));
    }
    shared_ptr<IDOMImage> getImage() const {
        return m_filters.empty() ? m_base : IDOMFilteredImage::createWithFilters(m_factory, m_base, m_filters);
    }

private:
    IEDLClassFactory* const m_factory;
    shared_ptr<IDOMImage> m_base;
    IDOMFilteredImage::Filters m_filters;
};

shared_ptr<IDOMImage> createWhiteImage(ISession& session, IImageFrame& like) {
    IEDLClassFactory* const factory = session.getFactory();
    const CStoredStreams streams(session, true);
    shared_ptr<IImageFrameWriter> writer;
    const shared_ptr<IDOMImage> image = IDOMRawImage::create(
        factory, writer, IDOMColorSpaceDeviceGray::create(factory), like.getWidth(), like.getHeight(), 1,
        like.getXResolution(), like.getYResolution(), eECNone, streams.input, streams.output);
    // With all bits set, each gray sample is at its maximum, which is white in DeviceGray.
    const std::vector<uint8_t> row(writer->getRowBytes(), 0xFF);
    for (uint32_t y = 0; y < like.getHeight(); ++y)
        writer->writeScanLine(row.data(), row.size());
    // The rows must leave the writer before the stream under it is closed.
    writer->flush();
    streams.output->close();
    return image;
}

shared_ptr<IDOMImage> processDeviceNImage(const CColorRouter& router, ISession& session,
                                          const shared_ptr<IDOMImage>& image, const CColorRouter::CSpotRoute& route,
                                          const CTransformState& state) {
    IEDLClassFactory* const factory = router.getFactory();
    if (!route.converter.needsProcessing())
        return image;
    // Without a target space no ink is left. The image then either becomes a white one of the same
    // size, which still covers what lies below, or null, which paints nothing.
    if (!route.converter.hasTargetSpace())
        return router.knocksOut(state) ? createWhiteImage(session, *image->getImageFrame(factory)) : nullptr;
    const IDOMImageSpotMergerFilter::Data& how = route.settings;
    const shared_ptr<IDOMImageFilter> merger = IDOMImageSpotMergerFilter::create(
        factory, how.space, how.useColorantList, how.colorants, how.keepNames, how.dropNames, how.conversions);
    // hasMergedSpots recognises exactly this shape, a cache over a single merger filter. Change
    // both together.
    return IDOMCachedImage::create(factory, IDOMFilteredImage::create(factory, image, merger), false, false);
}

// Only the palette is converted.
shared_ptr<IDOMColorSpace> convertPalette(IEDLClassFactory* factory, shared_ptr<IDOMColorSpace> indexed,
                                          const CColorRouter::CHop& hop, bool relabels) {
    // The mapping function is taken over as it is, so the entries keep their numbers and only the
    // base they are read in changes.
    if (relabels)
        return IDOMColorSpaceIndexed::create(factory, hop.space,
                                             static_cast<IDOMColorSpaceIndexed&>(*indexed).getMappingFunction());
    if (!convertIndexedSpaceToUseDifferentUnderlying(factory, indexed, hop.space, hop.intent,
                                                     hop.blackPointCompensation))
        throwError(errUndefined);
    return indexed;
}

} // namespace

bool hasMergedSpots(const shared_ptr<IDOMImage>& image) {
    const auto cached = dynamicCast<IDOMCachedImage>(image);
    const auto filtered = cached ? dynamicCast<IDOMFilteredImage>(cached->getSourceImage()) : nullptr;
    return filtered && filtered->getFilterCount() == 1 &&
           filtered->getFilter(0)->getClassID() == classid::CDOMImageSpotMergerFilter;
}

shared_ptr<IDOMImage> convertImage(const CColorRouter& router, ISession& session, const shared_ptr<IDOMImage>& image,
                                   const shared_ptr<IDOMColorSpace>& space, const CTransformState& state) {
    // Spot handling comes first. When there is a route, its result is final, and the hops below
    // aren't tried.
    if (const auto route = router.findSpotRoute(space, state))
        return processDeviceNImage(router, session, image, *route, state);
    if (router.paintsNothing(space))
        return nullptr;
    const std::vector<CColorRouter::CHop> hops = router.findHops(space, state);
    if (hops.empty())
        return image;

    IEDLClassFactory* const factory = router.getFactory();
    const CColorConversionSettings& settings = router.getSettings();
    CFilterChain chain(factory, image);
    shared_ptr<IDOMColorSpace> current = space;
    bool expands = space->getColorSpaceType() == eColorSpaceIndexed && settings.convertKind[eColorSpaceIndexed];
    // The filter that expands the palette is taken off, so that the few palette entries are
    // converted rather than every pixel. Setting expands puts it back at the end.
    if (chain.removeLastIf(classid::CDOMImageDeindexerFilter)) {
        current = chain.getImage()->getColorSpace(factory);
        expands = true;
    }
    // Three equal levels show no more than one. They would make a fax page thirty times as large, and a gray JPEG would
    // be compressed again.
    if (settings.keepEquivalentIndexedBase && !expands && hops.size() == 1 && router.repeatsGrays(current, hops[0]))
        return image;
    // When forced, only hops that findHops has marked as relabelling keep their values. This holds
    // for images without a palette too.
    const bool forced = settings.forceIndexedConversion && !settings.keepEquivalentIndexedBase;
    bool looksDifferent = false, convertsSamples = false;
    for (const CColorRouter::CHop& hop : hops) {
        const bool isEquivalent = hop.keepsValues || (!forced && router.isEquivalent(getBaseOf(current), hop));
        // A hop that shifts samples by one level at most also just relabels, but it still counts
        // as looking different below.
        const bool keepsValues = isEquivalent || (!forced && router.keepsLevels(getBaseOf(current), hop));
        looksDifferent = looksDifferent || !isEquivalent || isDeviceN(hop.space);
        if (current->getColorSpaceType() == eColorSpaceIndexed) {
            current = convertPalette(factory, current, hop, keepsValues);
            // The samples are indices and stay untouched. After several hops only the label with
            // the last palette remains.
            chain.relabel(current);
            continue;
        }
        current = hop.space;
        convertsSamples = convertsSamples || !keepsValues;
        if (keepsValues)
            chain.relabel(current);
        else
            chain.append(
                IDOMImageColorConverterFilter::create(factory, current, hop.intent, hop.blackPointCompensation));
    }
    // The original is returned, not the chain, so a deindexer that was taken off above is still in
    // it.
    if (settings.keepEquivalentIndexedBase && !looksDifferent)
        return image;
    // This must come last, since it has to expand the palette that the hops have converted.
    if (expands)
        chain.append(IDOMImageDeindexerFilter::create(factory));
    const shared_ptr<IDOMImage> result = chain.getImage();
    // Only converted samples are worth a cache. Relabelling and expanding leave the image
    // uncached.
    return convertsSamples && settings.cacheConvertedImages ? IDOMCachedImage::create(factory, result, false, false)
                                                            : result;
}

} // namespace DrunVexa
