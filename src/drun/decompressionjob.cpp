// The engine's filters for the SDK: streams go in, what they decode to comes out.
#include "drun/druninstance.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlbuffer.h"
#include "controller/edlerror.h"
#include "dom/domcolorspace.h"
#include "dom/domiccprofile.h"
#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/file.h"
#include "rip/kernel/object.h"

namespace DIZ {

namespace {

constexpr const char* inputName = "inputstream.bin";

// Leaves the engine as it was found, but for errors of its own.
class COperands {
public:
    explicit COperands(rip::rip_context* context) : m_context(context), m_count(rip::ps_operand_count(context)) {}
    ~COperands() {
        if (const int extra = rip::ps_operand_count(m_context) - m_count; extra > 0)
            rip::ps_pop(m_context, extra);
    }
    rip::ps_value top() const {
        if (!rip::ps_has_operands(m_context, m_count + 1))
            throwError(errUndefined);
        return *m_context->op;
    }

private:
    rip::rip_context* m_context;
    const int m_count;
};

} // namespace

void CDrunInstance::beginDecompressionJob() { startDrun(eDrunJobDecompression); }

CEDLString CDrunInstance::addDecompressionStream(const shared_ptr<IInputStream>& stream) {
    if (!stream || m_job != eDrunJobDecompression)
        throwError(errUndefined);
    const CEDLString name = "decompressionstream" + std::to_string(m_decompressionStreams++) + ".bin";
    m_files.setStreamForFile(stream, name);
    return "%diz%" + name;
}

// The last operand is then the file that decodes the stream.
void CDrunInstance::openFilters(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters) {
    if (!stream || m_job != eDrunJobDecompression)
        throwError(errUndefined);
    claim();
    m_messages.clear();
    m_files.setStreamForFile(stream, inputName);
    CEDLString program = CEDLString("(%diz%") + inputName + ") (r) file\n";
    for (const CFilterStage& filter : filters)
        program += filter.parameters + " " + filter.name + " filter\n";
    runPostScript(program);
}

shared_ptr<IEDLTempStoreObject> CDrunInstance::decodeStream(const shared_ptr<IInputStream>& stream,
                                                            const std::vector<CFilterStage>& filters,
                                                            int64_t expectedLength) {
    COperands operands(m_context);
    openFilters(stream, filters);
    const rip::ps_value file = operands.top();
    if (!rip::ps_is_file(file))
        throwError(errUndefined);
    const auto result = m_session->getTempStore()->createTempObject();
    const auto writer = result->createWriter();
    writer->open();
    CEDLBuffer buffer(1 << 16);
    int64_t length = 0, count;
    while ((count = rip::ps_file_read_some(m_context, rip::ps_as_file(file), buffer.data(), buffer.length())) > 0) {
        writer->completeWriteOrThrow(buffer.data(), int32_t(count));
        length += count;
    }
    // What is wrong behind the last row doesn't matter.
    if (count < 0 && length < expectedLength)
        throwError(errIO);
    writer->close();
    m_files.removeAllFiles();
    return result;
}

namespace {

shared_ptr<IDOMColorSpace> readColorSpace(rip::rip_context* context, IEDLClassFactory* factory, rip::ps_value space) {
    (void)context;
    if (rip::ps_is_name(space)) {
        const std::string_view name = rip::ps_name_text(space);
        if (name == "DeviceGray" || name == "Gray")
            return IDOMColorSpaceDeviceGray::create(factory);
        if (name == "DeviceRGB")
            return IDOMColorSpaceDeviceRGB::create(factory);
        if (name == "DeviceCMYK")
            return IDOMColorSpaceDeviceCMYK::create(factory);
        throwError(errUnsupported);
    }
    return nullptr;
}

} // namespace

} // namespace DIZ
