/*
 * Passes data on to a target stream, deflated by zlib or unchanged, and keeps a checksum and both
 * sizes along the way. With compression, write hands its bytes to pump, which moves zlib's output
 * to the target. flush ends the compressed data for good, so it belongs after the last write;
 * close does it too. If the target fails to take compressed output, this is remembered, and later
 * writes and flushes report it.
 */
#include "controller/streams/zipoutputstream.h"

#include "controller/streams/sourcestream.h"

#include <zlib.h>

namespace DIZ {

CZipOutputStream::CZipOutputStream(const CZipOutputStreamParams& params) : m_target(params.target) {
    if (!params.compress)
        return;
    // The value-initialized structure makes zlib use its own allocator. It becomes a member only
    // after successful initialization, so the destructor never ends a stream that wasn't set up.
    // zlib's state points back to the structure, whose address on the heap survives the move.
    auto deflater = std::make_unique<z_stream>();
    // Negative window bits make zlib write bare deflate data, without its header and checksum.
    int status = deflateInit2(deflater.get(), params.level, Z_DEFLATED, params.raw ? -MAX_WBITS : MAX_WBITS, 8,
                              Z_DEFAULT_STRATEGY);
    if (status == Z_MEM_ERROR)
        throwError(errOutOfMemory);
    if (status != Z_OK)
        throwError(errCompression, status);
    m_deflater = std::move(deflater);
}

CZipOutputStream::~CZipOutputStream() {
    // This only frees zlib's memory. Compressed data that neither flush nor close has finished is
    // lost.
    if (m_deflater)
        deflateEnd(m_deflater.get());
}

// This doesn't restart the compression: after a flush or close, the stream takes no more data even
// if it is opened again.
void CZipOutputStream::open() {
    if (!m_target)
        throwError(errOpenForWrite, "No destination stream present");
    m_target->open();
}

void CZipOutputStream::close() {
    if (!m_target)
        return;
    // When flush returns false, the target is still closed before the error is thrown.
    bool flushed = !isOpen() || flush();
    m_target->close();
    if (!flushed)
        throwError(errWrite);
}

int32_t CZipOutputStream::write(const void* buffer, int32_t count) {
    if (!m_target || count < 0)
        return -1;
    if (count == 0)
        return 0;
    if (m_finished)
        throwError(errCompression, Z_STREAM_ERROR);
    if (!m_deflater) {
        // The target may take less than it was given. If it takes 60 of 100 bytes, the checksum
        // and both sizes cover just these 60, and the caller must write the rest again.
        count = m_target->write(buffer, count);
        if (count <= 0)
            return count;
        m_compressedSize += uint32_t(count);
    }
    m_crc = uint32_t(crc32(m_crc, static_cast<const Bytef*>(buffer), uInt(count)));
    m_uncompressedSize += uint32_t(count);
    if (m_deflater) {
        m_deflater->next_in = static_cast<Bytef*>(const_cast<void*>(buffer)); // zlib only reads from it.
        m_deflater->avail_in = uInt(count);
        int status = pump(Z_NO_FLUSH);
        if (status != Z_OK)
            throwError(errCompression, status);
    }
    return m_targetFailed ? -1 : count;
}

bool CZipOutputStream::flush() {
    if (!m_target)
        return false;
    if (m_deflater && !m_finished) {
        // Finishing adds no input; next_in may still point to a buffer that the last caller has
        // freed.
        m_deflater->avail_in = 0;
        int status = pump(Z_FINISH);
        if (status != Z_STREAM_END)
            throwError(errCompression, status);
        m_finished = true;
    }
    // A part that got lost on its way is lost for good.
    return m_target->flush() && !m_targetFailed;
}

// A full output buffer means that zlib may have more to deliver. If 10,000 bytes are due at the
// end, the rounds give 4096, 4096 and 1808, the last with Z_STREAM_END.
int CZipOutputStream::pump(int mode) {
    Bytef output[4096];
    int status;
    do {
        m_deflater->next_out = output;
        m_deflater->avail_out = sizeof output;
        status = deflate(m_deflater.get(), mode);
        int32_t produced = int32_t(sizeof output - m_deflater->avail_out);
        // After a failure the output is dropped, since compressed data with a gap is useless.
        if (produced && !m_targetFailed) {
            m_targetFailed = !m_target->completeWrite(output, produced);
            m_compressedSize += uint32_t(produced);
        }
    } while (status == Z_OK && m_deflater->avail_out == 0);
    return status;
}

shared_ptr<IEDLObject> CZipOutputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CZipOutputStream>(paramsAs<CZipOutputStreamParams>(params));
}

shared_ptr<IOutputStream> IOutputStream::createZipEncoder(IEDLClassFactory* factory,
                                                          const shared_ptr<IOutputStream>& target, int32_t level,
                                                          bool raw) {
    // zlib would also take 0 for no compression and -1 for its default level, but both are refused
    // here.
    if (!factory || !target || level < 1 || level > 9)
        throwError(errBadArguments);
    CZipOutputStreamParams params;
    params.target = target;
    params.level = level;
    params.raw = raw;
    return makeStream<IOutputStream>(factory, params);
}

} // namespace DIZ
