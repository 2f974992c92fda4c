// Requests to the kernel's SysCom family. gateways/ has the gateways and their routes. Routes to single
// addresses have no effect: they are only written to "syscom_address" in the state folder.
#include "PexoState.h"
#include "gateways/Carrier.h"
#include <algorithm>
#include <cerrno>
#include <cstring>

using namespace pexo;

namespace {

// Decodes packed requests about gateways and routes and has one Carrier per process carry them
// out. Fields bounds the reads by the request's stated length, and serve picks the Carrier's
// method by type while carrier.lock is held. The functions for single addresses go another way:
// they build a key from the address and edit one text table through changeTable, under the Lock
// that all processes share.
constexpr char addresses[] = "syscom_address";

enum Request : u16 {
    RouteDelete = 1,
    RouteAdd = 4,
    GatewayDelete = 16,
    GatewayAdd = 17,
    GatewayRename = 18,
    GatewayListen = 20,
    GatewayConnect = 21,
    GatewaySetHeader = 22
};

// The fields of a packed request. Fields beyond its stated length read as 0.
class Fields {
public:
    // length_ starts as 4 so that this read of the stated length at offset 2 passes the check in
    // at(). From then on the stated length is the limit.
    explicit Fields(const void* request) : bytes_(static_cast<const u8*>(request)) { length_ = at<u16>(2); }
    u16 type() const { return at<u16>(0); }
    template <class T>
    T at(size_t offset) const
    {
        T value{};
        // A field that is cut off reads as 0 as a whole: with a length of 38, a u32 at 36 would
        // end at 40 and is not copied.
        if (offset + sizeof value <= length_)
            memcpy(&value, bytes_ + offset, sizeof value);
        return value;
    }
    std::string name(size_t offset, size_t size) const
    {
        // offset is tested first because the unsigned length_ - offset would wrap. With length 40,
        // a name at 36 has room for 4 characters and needs no terminator.
        size_t room = offset < length_ ? std::min(size, length_ - offset) : 0;
        return {reinterpret_cast<const char*>(bytes_ + offset),
                strnlen(reinterpret_cast<const char*>(bytes_ + offset), room)};
    }
    IpAddress address(size_t offset) const
    {
        IpAddress address;
        address.length = socklen_t(offset < length_ ? std::min(sizeof address.storage, length_ - offset) : 0);
        memcpy(&address.storage, bytes_ + offset, address.length);
        return address;
    }

private:
    const u8* bytes_;
    size_t length_ = 4;
};

// One row of a table: "field:value field:value".
std::string row(std::initializer_list<std::pair<const char*, std::string>> fields)
{
    std::string text;
    for (auto& [key, value] : fields)
        text += (text.empty() ? "" : " ") + std::string(key) + ":" + value;
    return text;
}

bool usable(const std::string& name)
{
    // A blank parts the fields of a row and '=' parts key and value, so a name with either would
    // break the table.
    return !name.empty() && std::ranges::none_of(name, [](unsigned char c) { return c <= ' ' || c == '='; });
}

// The request has id, receiver and sender at the same places as a header, but in host order.
std::array<u8, headerSize> headerAt(const Fields& f, size_t offset)
{
    constexpr size_t idAt = 2, lengthAt = 12;
    std::array<u8, headerSize> header{};
    for (size_t at = idAt; at < lengthAt; at += sizeof(u16)) {
        const u16 word = htons(f.at<u16>(offset + at));
        // The host value 0x1234 becomes the bytes 12 34. Bytes 2 to 11 are filled this way, the
        // others stay 0.
        memcpy(&header[at], &word, sizeof word);
    }
    return header;
}

i32 serve(Carrier& carrier, const Fields& f)
{
    constexpr u32 quietly = 1; // a flag of GatewayDelete
    // Both start at 16, but GatewayConnect has a second name at 26, so parent must end after 10
    // bytes.
    const std::string name = f.name(16, 20), parent = f.name(16, 10);
    switch (f.type()) {
    case RouteDelete:
        return carrier.deleteRoute({f.at<u16>(16), f.at<u8>(18)});
    case RouteAdd:
        return carrier.addRoute({f.at<u16>(18), f.at<u8>(22)}, f.name(27, 20));
    case GatewayDelete:
        return carrier.deleteGateway(name, f.at<u32>(36) & quietly);
    case GatewayAdd:
        return carrier.addGateway(parent, f.at<i32>(38), f.address(56), f.at<u32>(42));
    case GatewayRename:
        return carrier.renameGateway(name, f.name(36, 20));
    case GatewayListen:
        return carrier.listen(name, f.at<u32>(36));
    case GatewayConnect: // returns at once
        return carrier.connect(parent, f.name(26, 20), f.address(56));
    case GatewaySetHeader:
        return carrier.setHeader(name, headerAt(f, 36));
    }
    // Also reached with a stated length below 2, because the type then reads as 0.
    return -EOPNOTSUPP;
}

template <class Change>
i32 changeTable(const char* table, Change change)
{
    // Held from reading to writing, so that a change by another process is not lost in between. A
    // nonzero result of change leaves the file as it was.
    Lock lock;
    Values values = readValues(table);
    i32 result = change(values);
    return result ? result : writeValues(table, values);
}

std::string addressKey(const void* address)
{
    u16 words[3]; // family, node id, CPID
    // Reads 6 bytes, which the callers check. The words 0x12 and 0x345 give the key "0012.0345";
    // the family is left out.
    memcpy(words, address, sizeof words);
    char key[16];
    snprintf(key, sizeof key, "%04x.%04x", words[1], words[2]);
    return key;
}

} // namespace

i32 pexo_syscom_service_exchange_basic(const void* request)
{
    if (!request)
        return -EINVAL;
    static Carrier& carrier = *new Carrier;
    int cancelState;
    // A thread cancelled inside serve could leave a change half done.
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState);
    std::unique_lock held(carrier.lock);
    const i32 result = serve(carrier, Fields(request));
    carrier.wake();
    held.unlock();
    pthread_setcancelstate(cancelState, nullptr);
    return result;
}

i32 pexo_syscom_route_add_rio(const void* address, u32 length, const char* device, u32 destination)
{
    if (!address || length < 6 || !device || !usable(device))
        return -EINVAL;
    return changeTable(addresses, [&](Values& t) {
        return t.emplace(addressKey(address), row({{"rio", device}, {"to", std::to_string(destination)}}))
                       .second
                   ? 0
                   : -EEXIST;
    });
}

i32 pexo_syscom_route_add_local2(const void* address, u32 length, u32 flags)
{
    if (!address || length < 6)
        return -EINVAL;
    return changeTable(addresses, [&](Values& t) {
        // Shares table and key with the rio routes. emplace keeps an existing row, so an address
        // has one route of either kind.
        return t.emplace(addressKey(address), row({{"local", std::to_string(flags)}})).second ? 0 : -EEXIST;
    });
}

i32 pexo_syscom_route_delete(const void* address, u32 length, u32)
{
    if (!address || length < 6)
        return -EINVAL;
    return changeTable(addresses, [&](Values& t) { return t.erase(addressKey(address)) ? 0 : -ENOENT; });
}
