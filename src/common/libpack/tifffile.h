// libtiff's handle on one of our streams. Only this folder's sources include this header.
#pragma once

#include "controller/streams/edlstream.h"

#include <tiffio.h>
#include <utility>

namespace DIZ {

class CTIFFFile {
public:
    // The handle is null when the stream holds no TIFF.
    explicit CTIFFFile(const shared_ptr<IInputStream>& input);
    CTIFFFile(const shared_ptr<IRAOutputStream>& output, bool bigTiff);
    ~CTIFFFile() { close(); }
    CTIFFFile(const CTIFFFile&) = delete;
    CTIFFFile& operator=(const CTIFFFile&) = delete;

    TIFF* get() const { return m_tiff; }
    // Returns false when part of the file couldn't be written.
    bool close();
    // Throws libtiff's last error if a call has failed. Where it was refused memory, it may also leave out a tag and go
    // on, and that is an error in any case.
    void check(bool succeeded) const;
    // Returns what is to be told when fax or JPEG rows that were decoded since the last call are damaged, or null.
    // libtiff guesses the rest of such rows, and the call succeeds.
    const char* takeDamage() { return std::exchange(m_damage, nullptr); }

private:
    void open(const char* mode);
    int64_t transfer(void* data, int64_t size);
    int64_t seek(int64_t offset, int whence);
    int64_t size();
    bool seekInput(int64_t position);
    template<class Call> int64_t guarded(Call call);

    shared_ptr<IInputStream> m_input;
    shared_ptr<IRAOutputStream> m_output;
    shared_ptr<IEDLStream> m_stream; // This is the input or the output.
    IRAStream* m_random = nullptr;   // This is the same stream, when it can seek.
    int64_t m_size = -1;             // This is the length of an input, once it is known.
    CEDLString m_message;
    TIFF* m_tiff = nullptr;
    bool m_failed = false;
    bool m_lacksMemory = false;
    const char* m_damage = nullptr;
};

} // namespace DIZ
