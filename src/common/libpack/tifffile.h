// libtiff's handle on one of our streams. For this folder's sources.
#pragma once

#include "controller/streams/edlstream.h"

#include <tiffio.h>

namespace DIZ {

class CTIFFFile {
public:
    // The file is null when the stream holds no TIFF.
    explicit CTIFFFile(const shared_ptr<IInputStream>& input);
    CTIFFFile(const shared_ptr<IRAOutputStream>& output, bool bigTiff);
    ~CTIFFFile() { close(); }
    CTIFFFile(const CTIFFFile&) = delete;
    CTIFFFile& operator=(const CTIFFFile&) = delete;

    TIFF* get() const { return m_tiff; }
    // False when part of it couldn't be written.
    bool close();
    // libtiff's last complaint.
    const CEDLString& message() const { return m_message; }

private:
    void open(const char* mode);
    int64_t transfer(void* data, int64_t size);
    int64_t seek(int64_t offset, int whence);
    int64_t size();
    bool seekInput(int64_t position);
    template<class Call> int64_t guarded(Call call);

    shared_ptr<IInputStream> m_input;
    shared_ptr<IRAOutputStream> m_output;
    shared_ptr<IEDLStream> m_stream; // the one that is there
    IRAStream* m_random = nullptr;   // the same, when it can move about
    int64_t m_size = -1;             // of an input, once known
    CEDLString m_message;
    TIFF* m_tiff = nullptr;
    bool m_failed = false;
};

} // namespace DIZ
