// This stream deflates what is written to it, or passes it on, and keeps the checksum and sizes that a zip entry needs.
#pragma once

#include "controller/streams/streamclasses.h"

struct z_stream_s;

namespace DIZ {

class CZipOutputStream : public virtual IOutputStream {
public:
    explicit CZipOutputStream(const CZipOutputStreamParams& params);
    ~CZipOutputStream() override;

    // These values are valid once the stream has been flushed or closed.
    uint32_t getCRC() const { return m_crc; }
    uint64_t getUncompressedSize() const { return m_uncompressedSize; }
    uint64_t getCompressedSize() const { return m_compressedSize; }

    const CClassID& getClassID() const override { return CZipOutputStreamParams::classID; }

    bool isOpen() override { return m_target && m_target->isOpen(); }
    bool isReady() override { return m_target && m_target->isReady(); }
    void open() override;
    void close() override;
    int64_t tell() override { return int64_t(m_uncompressedSize); }

    int32_t write(const void* buffer, int32_t count) override;
    // Ends the deflate data: nothing can be written afterwards.
    bool flush() override;

private:
    int pump(int mode);

    shared_ptr<IOutputStream> m_target;
    std::unique_ptr<z_stream_s> m_deflater; // It is null when the bytes pass unchanged.
    bool m_finished = false;
    bool m_targetFailed = false;
    uint32_t m_crc = 0;
    uint64_t m_uncompressedSize = 0;
    uint64_t m_compressedSize = 0;
};

} // namespace DIZ
