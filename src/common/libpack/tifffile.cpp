#include "common/libpack/tifffile.h"

#include "controller/edlerror.h"
#include "platform/memory.h"

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

namespace DIZ {

CTIFFFile::CTIFFFile(const shared_ptr<IInputStream>& input)
    : m_input(input), m_stream(input), m_random(dynamic_cast<IRAStream*>(input.get())) {
    open("rm");
}

CTIFFFile::CTIFFFile(const shared_ptr<IRAOutputStream>& output, bool bigTiff)
    : m_output(output), m_stream(output), m_random(output.get()) {
    open(bigTiff ? "wm8" : "wm");
}

void CTIFFFile::check(bool succeeded) const {
    if (m_lacksMemory)
        throwError(errOutOfMemory);
    if (!succeeded)
        throwError(errImageDecode, m_message);
}

void CTIFFFile::open(const char* mode) {
    static constexpr auto note = [](void* file, const char* module) {
        // libtiff reports a refused allocation at once, while errno still tells of it.
        if (std::exchange(errno, 0) == ENOMEM && platform::refused_for_shortage())
            static_cast<CTIFFFile*>(file)->m_lacksMemory = true;
        // The decoders' names begin so. They complain of nothing but codes and rows that can't be right.
        if (module && std::string_view(module).starts_with("Fax"))
            static_cast<CTIFFFile*>(file)->m_damage = "A fax image is damaged; parts of it are missing";
    };
    static constexpr auto say = [](TIFF*, void* file, const char* module, const char* format, va_list arguments) {
        note(file, module);
        char text[300];
        vsnprintf(text, sizeof text, format, arguments);
        static_cast<CTIFFFile*>(file)->m_message = text;
        return 1;
    };
    static constexpr auto ignore = [](TIFF*, void* file, const char* module, const char* format, va_list arguments) {
        note(file, module);
        constexpr std::string_view wrongCodes = "Corrupt JPEG data";
        char text[wrongCodes.size() + 1] = {};
        if (module && module == std::string_view("JPEGLib"))
            vsnprintf(text, sizeof text, format, arguments);
        if (text == wrongCodes)
            static_cast<CTIFFFile*>(file)->m_damage = "A JPEG image is damaged; parts of it are wrong";
        return 1;
    };
    // Handlers of this file alone; the library's own would be everybody's.
    TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options, say, this);
    TIFFOpenOptionsSetWarningHandlerExtR(options, ignore, this);
    using File = CTIFFFile*;
    errno = 0;
    m_tiff = TIFFClientOpenExt(
        "", mode, this,
        // libtiff adds what was read to its place in the buffer, so a failed read must not be -1.
        [](thandle_t h, void* data, tmsize_t n) { return std::max<tmsize_t>(0, File(h)->transfer(data, n)); },
        [](thandle_t h, void* data, tmsize_t n) { return tmsize_t(File(h)->transfer(data, n)); },
        [](thandle_t h, toff_t offset, int whence) { return toff_t(File(h)->seek(int64_t(offset), whence)); },
        [](thandle_t) { return 0; }, [](thandle_t h) { return toff_t(File(h)->size()); }, nullptr, nullptr, options);
    TIFFOpenOptionsFree(options);
}

bool CTIFFFile::close() {
    if (m_tiff) {
        m_failed = (m_output && !TIFFFlush(m_tiff)) || m_failed;
        TIFFClose(m_tiff);
    }
    m_tiff = nullptr;
    return !m_failed;
}

// libtiff wants results, not exceptions.
template<class Call> int64_t CTIFFFile::guarded(Call call) {
    try {
        return call();
    } catch (const IEDLError& error) {
        m_message = error.what();
        return -1;
    }
}

int64_t CTIFFFile::transfer(void* data, int64_t size) {
    return guarded([&]() -> int64_t {
        int64_t done = 0;
        while (done < size) {
            auto n = int32_t(std::min<int64_t>(size - done, INT32_MAX));
            uint8_t* piece = static_cast<uint8_t*>(data) + done;
            n = m_input ? m_input->read(piece, n) : m_output->write(piece, n);
            if (n < 0 || (n == 0 && m_output))
                m_failed = true;
            if (n <= 0)
                return n < 0 ? -1 : done;
            done += n;
        }
        return done;
    });
}

int64_t CTIFFFile::size() {
    return guarded([&]() -> int64_t {
        if (m_output)
            return m_random->getLength();
        if (m_size < 0 && m_random) {
            m_size = m_random->getLength();
        } else if (m_size < 0) {
            int64_t position = m_input->tell();
            while (m_input->skip(INT32_MAX) > 0) {
            }
            m_size = m_input->tell();
            if (!seekInput(position))
                return -1;
        }
        return m_size;
    });
}

int64_t CTIFFFile::seek(int64_t offset, int whence) {
    return guarded([&]() -> int64_t {
        if (whence == SEEK_CUR)
            offset += m_stream->tell();
        else if (whence == SEEK_END)
            offset += size();
        // A stream that could be written, too, would grow to reach a place that a damaged file names.
        if (m_input && offset > size())
            return -1;
        bool moved = offset >= 0 && (m_random ? m_random->seek(offset) : seekInput(offset));
        return moved ? m_stream->tell() : -1;
    });
}

// The input may lack random access, so it is read on to the position, or from its beginning again.
bool CTIFFFile::seekInput(int64_t position) {
    if (position < m_input->tell()) {
        m_input->close();
        if (!m_input->tryOpen())
            return false;
    }
    int64_t distance = position - m_input->tell();
    return distance == 0 || m_input->skip(distance) == distance;
}

} // namespace DIZ
