// Streams read one after the other as if they were one.
#pragma once

#include "controller/streams/streamclasses.h"

#include <vector>

namespace DIZ {

class CCompositeStream : public virtual IInputStream {
public:
    ~CCompositeStream() override;

    // Adds a stream at the end. Returns false for null.
    bool addStream(const shared_ptr<IInputStream>& stream);
    // The notification is called after each read, also by clones. Null switches it off.
    void setReadNotification(ReadNotification notification, void* context);

    const CClassID& getClassID() const override { return CCompositeStreamParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override;

    bool isOpen() override { return m_open; }
    void open() override;
    void close() override;
    int64_t tell() override { return m_open ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override;
    bool isAtEnd() override;

private:
    std::vector<shared_ptr<IInputStream>> m_streams;
    size_t m_current = 0;
    int64_t m_position = 0;
    bool m_open = false;
    bool m_wasOpened = false;
    ReadNotification m_notification = nullptr;
    void* m_notificationContext = nullptr;
};

} // namespace DIZ
