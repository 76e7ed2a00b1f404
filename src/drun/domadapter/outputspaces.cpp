// Colour spaces with a profile, for jobs that write documents: as CIE-based spaces of PostScript, which for PDF bring
// the profile along.
#include "drun/domadapter/colors.h"

#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domiccprofile.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/functions.h"

namespace DIZ::domadapter {
namespace {

// The distiller writes the profile and converts nothing, so the space around it need only have as many components.
std::string carrierFor(uint8_t components) {
    const std::string white = "/WhitePoint [0.9642 1 0.8249]";
    if (components == 4)
        return "[/CIEBasedDEFG << " + white + " /Table [2 2 2 2 [2 { [12 string dup] } repeat]] >>]";
    return (components == 1 ? "[/CIEBasedA << " : "[/CIEBasedABC << ") + white + " >>]";
}

// A profile may bring such a text itself, but that would be a program of the document's for the engine to run.
std::string describeProfile(IColorManager& manager, const shared_ptr<IDOMColorSpace>& space, bool absolute) {
    const eRenderingIntent own = manager.getProfileRenderingIntent(space);
    const eRenderingIntent relative =
        own >= eIntentPerceptual && own < eIntentAbsoluteColorimetric ? own : eIntentRelativeColorimetric;
    const eRenderingIntent intent = absolute ? eIntentAbsoluteColorimetric : relative;
    const CEDLVector<uint8_t> text = manager.getPostScriptCSA(space, intent);
    // Little CMS 2.14 uses these for the curves of a profile, but doesn't define those that are straight.
    return "[/lcms2gammaproc /lcms2gammaproc0 /lcms2gammaproc1 /lcms2gammaproc2 /lcms2gammaproc3] { {} def } forall " +
           std::string(text.begin(), text.end());
}

} // namespace

void CColors::makeRoomForTable(IDOMColorSpace& space, uint64_t bytes) {
    CPageContext::CProfileTables& tables = m_page.findings.profileTables;
    if (!tables.made.insert(keyOfSpace(space)).second)
        tables.room += bytes; // The page uses its spaces in turn, and none may be sampled again and again.
    if (tables.bytes + bytes > tables.room) {
        releaseColorSpaces(m_ctx);
        tables.bytes = 0;
    }
    tables.bytes += bytes;
}

CPaintTask CColors::makeCIEBasedSpace(shared_ptr<IDOMColorSpace> space, CEngineColorSpace& made) {
    const shared_ptr<IColorManager> manager = IColorManager::create(m_page.factory);
    const std::string text = m_page.writesPDF()
                                 ? carrierFor(space->getNumComponents())
                                 : attempt([&] { return describeProfile(*manager, space, wantsAbsoluteColors()); });
    if (text.empty()) // The library can't convert by the profile.
        co_return;
    if (m_page.writesPostScript())
        makeRoomForTable(*space, text.size());
    const ps_holder program(
        m_ctx, engineString(m_ctx, "currentglobal true setglobal 8 dict begin " + text + "\nend exch setglobal"));
    program.get().object()->attributes |= attr_exec;
    co_await engine(ps_exec(m_ctx, program.get()));
    if (!ps_has_operands(m_ctx, 1) || !ps_is_array(*m_ctx->op) || m_ctx->op->as<ps_array>()->length != 2 ||
        !ps_is_dict(m_ctx->op->as<ps_array>()->items[1]))
        throw CEngineFailure{rip_status::typecheck};
    ps_holder array(m_ctx, *m_ctx->op--);

    CDictBuilder entries(m_ctx, *array.get().as<ps_array>()->items[1].as<ps_dict>());
    CEDLBuffer bytes;
    if (!IInputStream::readAllToBuffer(manager->getICCProfile(space)->getStream(), bytes))
        throw CEngineFailure{rip_status::ioerror};
    if (m_page.writesPostScript()) {
        made.profile = registerProfile(bytes, space->getNumComponents(), entries);
    } else {
        entries.put("ICCProfile", engineString(m_ctx, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
        if (float low[3], high[3]; hasOwnRanges(*space, low, high))
            for (const ps_value key : {"RangeABC"_n, "RangeDEF"_n})
                entries.put(key, numberArray(m_ctx, std::array{low[0], high[0], low[1], high[1], low[2], high[2]}));
        const auto given = dynamicCast<IDOMColorSpaceICCBased>(space);
        if (const shared_ptr<IDOMColorSpace> alternate = given ? given->getAlternateSpace() : nullptr) {
            if (!findColorSpace(alternate))
                co_await makeColorSpace(alternate);
            entries.put("Alternate"_n, ps_ref(findColorSpace(alternate)->space));
        }
    }
    made.space = array.release();
}

} // namespace DIZ::domadapter
