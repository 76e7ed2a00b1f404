// Encrypts the private part of a Type 1 font program and writes it as lines of hexadecimal digits.
#include "controller/hostservices.h"
#include "controller/streams/sourcestream.h"

namespace DIZ {

namespace {

constexpr int lineLength = 60;

class CEExecOutputStream : public virtual IOutputStream {
public:
    explicit CEExecOutputStream(const CEExecOutputStreamParams& params) : m_target(params.target) {}

    const CClassID& getClassID() const override { return CEExecOutputStreamParams::classID; }

    bool isOpen() override { return m_target && m_target->isOpen(); }
    void open() override {
        if (!isOpen())
            throwError(errOpenForWrite, "No valid underlying file");
        m_written = 0;
        m_state = 55665;
        m_column = 0;
        // The format begins with four bytes that readers drop.
        if (write("KWXR", 4) != 4)
            throwError(errOpenForWrite, "Failed to write EExec header");
    }
    // Ends the encrypted part with the 512 zeros that the format wants. The target stays open.
    void close() override {
        const char* function = "DIZ::CEExecOutputStream::close";
        if (!isOpen()) {
            dizDebugMessage(function, "Write error - no valid file!");
            return;
        }
        for (int i = 0; i < 512; ++i)
            put('0');
        if (!sendText())
            dizDebugMessage(function, "Failed to write terminating bytes!");
    }
    int64_t tell() override { return m_written; }

    int32_t write(const void* buffer, int32_t count) override {
        const char* function = "DIZ::CEExecOutputStream::write";
        if (!isOpen()) {
            dizDebugMessage(function, "Write error - no valid file!");
            return -1;
        }
        const auto* bytes = static_cast<const uint8_t*>(buffer);
        for (int32_t i = 0; i < count; ++i) {
            auto cipher = uint8_t(bytes[i] ^ m_state >> 8);
            m_state = uint16_t((cipher + m_state) * 52845u + 22719u);
            put("0123456789abcdef"[cipher >> 4]);
            put("0123456789abcdef"[cipher & 15]);
        }
        if (!sendText()) {
            dizDebugMessage(function, "Write error...");
            return -1;
        }
        m_written += std::max(count, 0);
        return std::max(count, 0);
    }
    bool flush() override {
        if (isOpen())
            return m_target->flush();
        dizDebugMessage("DIZ::CEExecOutputStream::flush", "No valid file!");
        return false;
    }

private:
    void put(char digit) {
        if (m_column == lineLength) {
            m_text += '\n';
            m_column = 0;
        }
        m_text += digit;
        ++m_column;
    }
    bool sendText() {
        bool sent = m_target->completeWriteString(m_text);
        m_text.clear();
        return sent;
    }

    shared_ptr<IOutputStream> m_target;
    CEDLString m_text; // This is the text of the current write.
    uint16_t m_state = 0;
    int m_column = 0;
    int64_t m_written = 0; // This counts plain bytes, the first four included.
};

} // namespace

shared_ptr<IEDLObject> CEExecOutputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CEExecOutputStream>(paramsAs<CEExecOutputStreamParams>(params));
}

} // namespace DIZ
