// Gateways and routes of the kernel's SysCom family. The tables are text in the state folder ("syscom_gw",
// "syscom_route", "syscom_address"), the same for all processes of the board.
#include "PexoState.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sstream>
#include <vector>

using namespace pexo;

namespace {

constexpr char gateways[] = "syscom_gw", routes[] = "syscom_route", addresses[] = "syscom_address";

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

// The fields of a packed request; what lies behind its told length reads as 0.
class Fields {
public:
    explicit Fields(const void* request) : bytes_(static_cast<const u8*>(request)) { length_ = at<u16>(2); }
    u16 type() const { return at<u16>(0); }
    u16 length() const { return length_; }
    template <class T>
    T at(size_t offset) const
    {
        T value{};
        if (offset + sizeof value <= length_)
            memcpy(&value, bytes_ + offset, sizeof value);
        return value;
    }
    std::string name(size_t offset, size_t size) const
    {
        size_t room = offset < length_ ? std::min(size, length_ - offset) : 0;
        return {reinterpret_cast<const char*>(bytes_ + offset),
                strnlen(reinterpret_cast<const char*>(bytes_ + offset), room)};
    }
    std::string hex(size_t offset) const
    {
        static const char digits[] = "0123456789abcdef";
        std::string text;
        for (size_t i = offset; i < length_; ++i)
            text.append({digits[bytes_[i] >> 4], digits[bytes_[i] & 15]});
        return text;
    }

private:
    const u8* bytes_;
    size_t length_ = 4;
};

// One row of a table: words "field:value".
std::string row(std::initializer_list<std::pair<const char*, std::string>> fields)
{
    std::string text;
    for (auto& [key, value] : fields)
        text += (text.empty() ? "" : " ") + std::string(key) + ":" + value;
    return text;
}

std::string field(const std::string& row, const std::string& key)
{
    std::istringstream words(row);
    for (std::string word; words >> word;)
        if (word.starts_with(key + ":"))
            return word.substr(key.size() + 1);
    return "";
}

void setField(std::string& row, const std::string& key, const std::string& value)
{
    std::istringstream words(row);
    std::string changed;
    for (std::string word; words >> word;)
        if (!word.starts_with(key + ":"))
            changed += word + " ";
    row = changed + key + ":" + value;
}

bool usable(const std::string& name)
{
    return !name.empty() && std::ranges::none_of(name, [](unsigned char c) { return c <= ' ' || c == '='; });
}

std::string routeKey(u16 nid, u8 bits)
{
    char key[16];
    bits = std::min<u8>(bits, 16);
    snprintf(key, sizeof key, "%04x/%u", nid & ~(0xFFFFu >> bits) & 0xFFFF, bits);
    return key;
}

i32 addGateway(Values& table, const Fields& f)
{
    std::string name = f.name(16, 10);
    if (!usable(name))
        return -EINVAL;
    std::string text = row({{"family", std::to_string(f.at<u32>(30))},
                            {"type", std::to_string(f.at<u32>(34))},
                            {"protocol", std::to_string(f.at<u32>(38))},
                            {"noheader", std::to_string(f.at<u32>(42))},
                            {"local", f.hex(56)},
                            {"state", "idle"}});
    return table.emplace(name, text).second ? 0 : -EEXIST;
}

i32 connectGateway(Values& table, const Fields& f)
{
    auto parent = table.find(f.name(16, 10));
    std::string child = f.name(26, 20);
    if (parent == table.end())
        return -ENOENT;
    if (!usable(child))
        return -EINVAL;
    std::string text = parent->second;
    setField(text, "parent", parent->first);
    setField(text, "remote", f.hex(56));
    setField(text, "state", "connected");
    return table.emplace(child, text).second ? 0 : -EISCONN;
}

i32 deleteGateway(Values& table, const std::string& name)
{
    if (table.erase(name) == 0)
        return -ENOENT;
    std::erase_if(table, [&](auto& entry) { return field(entry.second, "parent") == name; });
    return 0;
}

i32 renameGateway(Values& table, const std::string& from, const std::string& to)
{
    if (!usable(to))
        return -EINVAL;
    if (!table.contains(from))
        return -ENOENT;
    if (table.contains(to))
        return -EEXIST;
    table[to] = table[from];
    table.erase(from);
    for (auto& entry : table)
        if (field(entry.second, "parent") == from)
            setField(entry.second, "parent", to);
    return 0;
}

i32 setGateway(Values& table, const std::string& name, const char* key, const std::string& value)
{
    auto entry = table.find(name);
    if (entry == table.end())
        return -ENOENT;
    setField(entry->second, key, value);
    return 0;
}

i32 addRoute(Values& table, const Fields& f)
{
    std::string gateway = f.name(27, 20);
    if (!readValues(gateways).contains(gateway))
        return -ENOENT;
    std::string text = row({{"gateway", gateway},
                            {"local", std::to_string(f.at<u16>(16))},
                            {"fragment", std::to_string(f.at<u16>(20))},
                            {"flags", std::to_string(f.at<u32>(23))}});
    return table.emplace(routeKey(f.at<u16>(18), f.at<u8>(22)), text).second ? 0 : -EEXIST;
}

template <class Change>
i32 changeTable(const char* table, Change change)
{
    Lock lock;
    Values values = readValues(table);
    i32 result = change(values);
    return result ? result : writeValues(table, values);
}

std::string addressKey(const void* address)
{
    u16 words[3]; // family, node id, CPID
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
    Fields f(request);
    std::string name = f.name(16, 20);
    switch (f.type()) {
    case RouteDelete:
        return changeTable(
            routes, [&](Values& t) { return t.erase(routeKey(f.at<u16>(16), f.at<u8>(18))) ? 0 : -ENOENT; });
    case RouteAdd:
        return changeTable(routes, [&](Values& t) { return addRoute(t, f); });
    case GatewayDelete:
        return changeTable(gateways, [&](Values& t) { return deleteGateway(t, name); });
    case GatewayAdd:
        return changeTable(gateways, [&](Values& t) { return addGateway(t, f); });
    case GatewayRename:
        return changeTable(gateways, [&](Values& t) { return renameGateway(t, name, f.name(36, 20)); });
    case GatewayListen:
        return changeTable(gateways, [&](Values& t) { return setGateway(t, name, "state", "listening"); });
    case GatewayConnect:
        return changeTable(gateways, [&](Values& t) { return connectGateway(t, f); });
    case GatewaySetHeader:
        return changeTable(gateways, [&](Values& t) { return setGateway(t, name, "header", f.hex(38)); });
    }
    return -EOPNOTSUPP;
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
        return t.emplace(addressKey(address), row({{"local", std::to_string(flags)}})).second ? 0 : -EEXIST;
    });
}

i32 pexo_syscom_route_delete(const void* address, u32 length, u32)
{
    if (!address || length < 6)
        return -EINVAL;
    return changeTable(addresses, [&](Values& t) { return t.erase(addressKey(address)) ? 0 : -ENOENT; });
}
