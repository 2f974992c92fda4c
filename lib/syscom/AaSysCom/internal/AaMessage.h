// Owns a message, and destroys it at the end of the scope unless it was sent, also when the thread ends. An
// empty object returns 0 or NULL and sends nothing. So check a new message only if you want to report the
// failure.
//
//     AaMessage::with(id, record, receiver).send(ownAddress);
#pragma once
#include "AaGuards.h"
#include "AaSysCom.h"
#include "AaWire.h"
#include <algorithm>
#include <span>
#include <type_traits>

class AaMessage {
public:
    AaMessage() = default;
    explicit AaMessage(void* handle) : handle_(handle) {}
    AaMessage(AaMessage&& other) noexcept : handle_(other.release()) {}
    AaMessage& operator=(AaMessage&& other) noexcept
    {
        reset(other.release());
        return *this;
    }
    ~AaMessage() { reset(); }

    // create() clears the payload, with() copies the record into it.
    static AaMessage create(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver)
    {
        return AaMessage(AaSysComMsgCreateInitialized(id, size, receiver));
    }
    template <class T>
    static AaMessage with(TAaSysComMsgId id, const T& record, TAaSysComSicad receiver)
    {
        return AaMessage(AaSysComMsgCreate(id, sizeof record, receiver)).filled(record);
    }
    static AaMessage receive(u32 microseconds) { return AaMessage(AaSysComMsgReceive(microseconds)); }

    // Replies go from this message's receiver to its sender.
    AaMessage createReply(TAaSysComMsgId id, u32 size) const
    {
        return AaMessage(AaSysComMsgCreateInitializedReply(id, size, handle_));
    }
    template <class T>
    AaMessage replyWith(TAaSysComMsgId id, const T& record) const
    {
        return AaMessage(AaSysComMsgCreateReply(id, sizeof record, handle_)).filled(record);
    }

    explicit operator bool() const { return handle_ != nullptr; }
    TAaSysComMsgId id() const { return handle_ ? AaSysComMsgGetId(handle_) : 0; }
    TAaSysComSicad sender() const { return handle_ ? AaSysComMsgGetSender(handle_) : 0; }
    TAaSysComSicad receiver() const { return handle_ ? AaSysComMsgGetReceiver(handle_) : 0; }
    u32 size() const { return handle_ ? AaSysComMsgGetPayloadSizeExt(handle_) : 0; } // of the payload
    u8* payload() const { return handle_ ? static_cast<u8*>(AaSysComMsgGetPayload(handle_)) : nullptr; }
    std::span<u8> bytes() const { return {payload(), size()}; }

    // A copy of the record at this offset of the payload. Bytes beyond the end of the payload are zero.
    template <class T>
    T as(u32 offset = 0) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        T record{};
        if (const u32 length = size(); offset < length)
            std::memcpy(static_cast<void*>(&record), payload() + offset,
                        std::min<size_t>(sizeof record, length - offset));
        return record;
    }

    // Returns false if there is no message. A reply already has its sender.
    bool send()
    {
        if (!handle_)
            return false;
        AaSysComMsgSend(&handle_);
        return true;
    }
    bool send(TAaSysComSicad sender)
    {
        if (!handle_)
            return false;
        AaSysComMsgSendS(&handle_, sender);
        return true;
    }

    // For the C functions: the handle, and a pointer to it for those that clear or replace it.
    void* get() const { return handle_; }
    void** handle() { return &handle_; }
    void* release() { return std::exchange(handle_, nullptr); }
    void reset(void* handle = nullptr)
    {
        if (handle_) {
            const AaCancelGuard cancel;
            AaSysComMsgDestroy(&handle_);
        }
        handle_ = handle;
    }

private:
    template <class T>
    AaMessage filled(const T& record) &&
    {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        if (handle_)
            std::memcpy(payload(), &record, sizeof record);
        return std::move(*this);
    }

    void* handle_ = nullptr;
};
