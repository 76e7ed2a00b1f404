/*
 * Unpacks streams with the engine's PostScript filters. Each call registers its input as a file of
 * the engine, runs a short generated program that stacks the filters on it, and takes the result
 * from the operand stack. decodeStream() copies the decoded bytes out and limits their number;
 * analyseJPXStream() reads the dictionary that the JPX filter fills in. Both finish with
 * removeAllFiles(), so streams that filter parameters refer to have to be added with
 * addDecompressionStream() before each such call.
 */
#include "drun/decompressionjob.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"
#include "platform/memory.h"
#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/file.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"

#include <algorithm>

namespace DIZ {

namespace {

// Leaves the engine as it was found, but for errors of its own.
class COperands {
public:
    explicit COperands(rip::rip_context* context) : m_context(context), m_count(rip::ps_operand_count(context)) {}
    ~COperands() {
        // This also runs when an exception passes through, so a failed program leaves none of its
        // operands to the next call.
        if (const int extra = rip::ps_operand_count(m_context) - m_count; extra > 0)
            rip::ps_pop(m_context, extra);
    }
    rip::ps_value top() const {
        // Demands an operand above the starting count, so that a value left from before can't be
        // taken for the result.
        if (!rip::ps_has_operands(m_context, m_count + 1))
            throwError(errUndefined);
        return *m_context->op;
    }

private:
    rip::rip_context* m_context;
    const int m_count;
};

} // namespace

shared_ptr<CDecompressionJob> CDecompressionJob::beginDecompressionJob(const shared_ptr<ISession>& session) {
    return new CRCObjectSingle<CDecompressionJob>(session);
}

CDecompressionJob::CDecompressionJob(const shared_ptr<ISession>& session)
    : m_factory(session->getFactory()), m_engine(session), m_context(m_engine.getContext()) {
    m_engine.startDrun({.startFile = "%lib%decodeinit.ps"});
}

CEDLString CDecompressionJob::addDecompressionStream(const shared_ptr<IInputStream>& stream) {
    if (!stream)
        throwError(errUndefined);
    // The counter gives each stream of the job a name of its own. The first returns
    // "%diz%decompressionstream0.bin", which filter parameters can open as a file.
    const CEDLString name = "decompressionstream" + std::to_string(m_decompressionStreams++) + ".bin";
    m_engine.getFiles().setStreamForFile(stream, name);
    return "%diz%" + name;
}

// The last operand is then the file that decodes the stream.
void CDecompressionJob::openFilters(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters) {
    if (!stream)
        throwError(errUndefined);
    m_engine.forgetMessages();
    m_engine.getFiles().setStreamForFile(stream, "inputstream.bin");
    // Each filter takes the file below its parameters as its source and leaves a new file in its
    // place. With parameters "<</K -1>>" and the name "/CCITTFaxDecode", the added line is "<</K
    // -1>> /CCITTFaxDecode filter". Without filters, the input file itself is the result.
    CEDLString program = "(%diz%inputstream.bin) (r) file\n";
    for (const CFilterStage& filter : filters) {
        program += filter.parameters;
        program += ' ';
        program += filter.name;
        program += " filter\n";
    }
    m_engine.runPostScript(program);
}

// Some filters make a row of a single bit, so that a small file could fill the disk before its page has paid for the
// image. This returns how many bytes a page of a file as long as the stream may decode.
uint64_t CDecompressionJob::countExplainedBytes(const shared_ptr<IInputStream>& stream, uint64_t bytesNeeded) const {
    const auto bytesFor = [](uint64_t length) {
        return platform::work_budget(length).left() / platform::work_budget::per_byte;
    };
    // What even an empty file may decode needs no measuring of the stream. The result then equals
    // bytesNeeded, so decodeStream() can't fail for too much work.
    if (bytesNeeded <= bytesFor(0))
        return bytesNeeded;
    return bytesFor(findLength(stream, m_factory));
}

CDecompressionJob::CDecodedStream CDecompressionJob::decodeStream(const shared_ptr<IInputStream>& stream,
                                                                  const std::vector<CFilterStage>& filters,
                                                                  uint64_t bytesNeeded) {
    constexpr int64_t restRead = 1 << 20, restChecked = 1 << 26; // Data tell of all their damage only at their end.
    const uint64_t bytesExplained = countExplainedBytes(stream, bytesNeeded);
    COperands operands(m_context);
    openFilters(stream, filters);
    const rip::ps_value file = operands.top();
    // The engine serves many pages. Each of them pays for its own pictures, so the engine only counts.
    platform::work_budget& budget = m_context->work;
    // A budget this large doesn't stop the decoding. The difference from before goes back to the
    // caller as the work that this stream took.
    budget = platform::work_budget(UINT64_MAX);
    const uint64_t before = budget.left();
    auto result =
        copyFileToStream(*m_engine.getSession(), m_context, file, std::min(bytesNeeded, bytesExplained) + restRead);
    // Whoever misses rows tells of them.
    const auto copied = uint64_t(rip::ps_file_tell(rip::ps_as_file(file)));
    const bool isWhole = copied >= bytesNeeded;
    // Suppose 10 MiB are needed and 4 MiB explained: copying is limited to 5 MiB, and a filter
    // that delivers them all has passed 4 without reaching 10, so this fails. Data that end at 3
    // MiB are merely short and are returned as they are.
    if (!isWhole && copied >= bytesExplained) {
        // The heap of each thread that fails so would keep the memory of the temporary store.
        result.reset();
        platform::return_freed_memory();
        throwError(errTooMuchWork, "a few bytes would fill the disk with samples");
    }
    // No writer adds more than the rest that is checked: zeros of lost sectors may unpack to so much.
    const bool isDamaged = rip::filter_meets_damage_in_rest(m_context, rip::ps_as_file(file), restChecked) ||
                           rip::ps_file_fill(m_context, rip::ps_as_file(file)) == rip::file_step::ready;
    // A file that can still deliver data after the checked rest counts as damaged, too.
    if (isDamaged && isWhole)
        reportLoss({rip::loss_of_data.one, rip::loss_of_data.many});
    m_engine.getFiles().removeAllFiles();
    return {result, before - budget.left()};
}

namespace {

std::string_view textOf(rip::ps_value value) {
    if (!rip::ps_is_string(value))
        throwError(errBadColorSpace, "Invalid type of JPX color space");
    return value.as<rip::ps_string>()->text();
}

shared_ptr<IDOMColorSpace> readColorSpace(IEDLClassFactory* factory, rip::ps_value space) {
    using namespace rip;
    if (space.is_name()) {
        switch (space.literal()) {
        case ps_word("DeviceGray"_n):
        case ps_word("Gray"_n):
            return IDOMColorSpaceDeviceGray::create(factory);
        case ps_word("DeviceRGB"_n):
            return IDOMColorSpaceDeviceRGB::create(factory);
        case ps_word("DeviceCMYK"_n):
            return IDOMColorSpaceDeviceCMYK::create(factory);
        default:
            throwError(errUnsupported);
        }
    }
    const ps_array* array = ps_is_array(space) ? space.as<ps_array>() : nullptr;
    if (!array || array->length < 2)
        throwError(errBadColorSpace, "Could not determine JPX image color space");
    // Any array that isn't ICCBased becomes Lab with this fixed white point and range.
    if (array->items[0].literal() != "ICCBased"_n)
        return IDOMColorSpaceLAB::create(factory, 0.9505f, 1, 1.089f, 0, 0, 0, -128, 127, -128, 127);
    if (!ps_is_dict(array->items[1]))
        throwError(errBadColorSpace, "Invalid type of JPX color space");
    const auto* description = array->items[1].as<ps_dict>();
    const ps_value count = ps_dict_get(description, "N"_n);
    const std::string_view profile = textOf(ps_dict_get(description, "P"_n));
    const auto stream = IInputStream::createFromMemory(factory, profile.data(), int64_t(profile.size()), true, false);
    try {
        const shared_ptr<IDOMColorSpace> profiled =
            IDOMColorSpaceICCBased::create(factory, IDOMICCProfile::create(factory, stream, int64_t(profile.size())));
        // If N is an integer, it must agree with the profile: an N of 3 with a four-component
        // profile leads to the device space for 3 below. Without N, the profile decides alone.
        if (!count.is_int() || profiled->getNumComponents() == count.integer())
            return profiled;
    } catch (const IEDLError& error) {
        // Without N there is nothing to fall back on, so the error goes on to the caller, as do
        // errors of other kinds.
        if (!count.is_int() || (error.getErrorCode() != errBadColorSpace && error.getErrorCode() != errGeneral))
            throw;
    }
    // Without a profile that can be read, the number of components tells the space.
    const shared_ptr<IDOMColorSpace> device = createDeviceSpace(factory, count.integer());
    return device ? device : IDOMColorSpaceDeviceGray::create(factory);
}

} // namespace

CDecompressionJob::CJPXInfo CDecompressionJob::analyseJPXStream(const shared_ptr<IInputStream>& stream,
                                                                const std::vector<CFilterStage>& filters,
                                                                const CEDLString& parameters, int32_t sMaskInData,
                                                                const shared_ptr<IOutputStream>& mask) {
    using namespace rip;
    COperands operands(m_context);
    openFilters(stream, filters);
    CEDLString program = parameters;
    if (mask)
        program += " dup /SMaskInData " + std::to_string(sMaskInData) + " put";
    // The parameters must leave a dictionary above the file. The stack goes from "file dict"
    // through "file dict dict" and "dict dict file" to "dict file dict"; the filter turns the last
    // two into a decoded file, which is popped, and JPXVals is read from the dictionary that
    // remains.
    program += " dup 3 -1 roll exch /JPXDecode filter pop /JPXVals get\n";
    m_engine.runPostScript(program);
    const ps_value values = operands.top();
    if (!ps_is_dict(values))
        throwError(errImageDecode);
    const ps_dict* dict = values.as<ps_dict>();
    const ps_value bits = ps_dict_get(dict, "BitsPerComponent"_n), bitsInData = ps_dict_get(dict, "BitsPerSample"_n);
    int32_t width = 0, height = 0;
    // The upper bound keeps the conversion to uint8_t below from cutting off bits.
    if (!bits.is_int() || bits.integer() < 1 || bits.integer() > 255 ||
        !ps_get_int(ps_dict_get(dict, "Width"_n), &width) || !ps_get_int(ps_dict_get(dict, "Height"_n), &height))
        throwError(errImageDecode);
    const ps_value space = ps_dict_get(dict, "ColorSpace"_n);
    // Without a color space in the dictionary, the pointer stays null, which leaves the choice to
    // the caller.
    CJPXInfo info{space == ps_no_value ? nullptr : readColorSpace(m_factory, space), uint8_t(bits.integer()),
                  uint8_t(bitsInData.integer()), width, height};
    const ps_value softMask = ps_dict_get(dict, "SMask"_n);
    // Set even if the caller passed no stream for the mask; the samples are written only if there
    // is one.
    info.hasMask = ps_is_dict(softMask);
    if (mask && info.hasMask) {
        const std::string_view samples = textOf(ps_dict_get(softMask.as<ps_dict>(), "DataSource"_n));
        mask->open();
        mask->completeWriteOrThrow(samples.data(), int32_t(samples.size()));
        mask->close();
    }
    m_engine.getFiles().removeAllFiles();
    return info;
}

} // namespace DIZ
