#include "Query.h"
#include "AaClock.h"
#include "AaWire.h"
#include <algorithm>
#include <iterator>
#include <netinet/in.h>
#include <poll.h>
#include <sstream>

namespace sntp {
namespace {

constexpr u16 port = 123;
constexpr u8 controlMode = 6, modeMask = 7, version2 = 2 << 3;
constexpr u8 readStatus = 1, readVariables = 2;
constexpr u8 isResponse = 0x80, isError = 0x40, hasMore = 0x20;
constexpr size_t mostFragments = 32, mostValueLength = 99;

// In big-endian order.
struct Header {
    u8 versionAndMode, opcode;
    u16 sequence, status, association, offset, count;
};
static_assert(sizeof(Header) == 12);

struct Packet {
    Header header;
    char data[1024];
};

template <class SocketAddress>
AaDescriptor connectTo(int family, const SocketAddress& address)
{
    AaDescriptor s(socket(family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (s && connect(s.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        s.reset();
    return s;
}

// Makes a value safe for the log.
std::string printable(std::string_view text)
{
    std::string result(text.substr(0, mostValueLength));
    std::ranges::replace_if(
        result, [](char c) { return c < ' ' || c > '~'; }, '?');
    return result;
}

std::string_view trimmed(std::string_view text)
{
    constexpr std::string_view around(" \r\n\"\0", 5);
    text.remove_prefix(std::min(text.find_first_not_of(around), text.size()));
    return text.substr(0, text.find_last_not_of(around) + 1);
}

// Parses name=value, name="value, with commas", ...
Variables parse(std::string_view text)
{
    Variables variables;
    bool isQuoted = false;
    for (size_t start = 0, i = 0; i <= text.size(); ++i) {
        if (i < text.size() && (text[i] != ',' || isQuoted)) {
            isQuoted ^= text[i] == '"';
            continue;
        }
        const std::string_view item = text.substr(start, i - start);
        if (const size_t equals = item.find('='); equals != item.npos)
            variables.emplace(trimmed(item.substr(0, equals)), printable(trimmed(item.substr(equals + 1))));
        start = i + 1;
    }
    return variables;
}

} // namespace

Query::Query(int family) : deadline_(aaNow() + 8 * aaSecond)
{
    if (family == AF_INET)
        socket_ = connectTo(family, sockaddr_in{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}});
    else if (family == AF_INET6)
        socket_ = connectTo(family, sockaddr_in6{AF_INET6, htons(port), 0, in6addr_loopback});
}

std::optional<std::vector<Association>> Query::associations()
{
    const auto data = ask(readStatus, 0, {});
    if (!data)
        return {};
    std::vector<Association> all;
    for (size_t at = 0; at + sizeof(Association) <= data->size(); at += sizeof(Association)) {
        const auto pair = aaLoad<Association>(data->data() + at);
        all.push_back({aaBig(pair.id), aaBig(pair.status)});
    }
    return all;
}

std::optional<Variables> Query::variables(u16 association, std::string_view names)
{
    const auto text = ask(readVariables, association, names);
    return text ? std::optional(parse(*text)) : std::nullopt;
}

// Some ntpds put arbitrary bytes, even commas and quotes, between the name and the samples. So ask for this
// list alone and read it from its end.
std::string Query::samples(u16 association, const std::string& name)
{
    constexpr size_t count = 8;
    const std::string text = ask(readVariables, association, name).value_or("");
    const size_t start = text.find(name + "=");
    if (start == text.npos)
        return {};
    std::istringstream list(std::string(trimmed(std::string_view(text).substr(start + name.size() + 1))));
    const std::vector<std::string> words(std::istream_iterator<std::string>(list), {});
    std::string result;
    for (size_t i = words.size() - std::min(words.size(), count); i < words.size(); ++i)
        result += (result.empty() ? "" : " ") + words[i];
    return printable(result);
}

std::optional<std::string> Query::ask(u8 opcode, u16 association, std::string_view data)
{
    bool isRefused = false;
    for (int attempt = 0; attempt < 2 && !isRefused && aaNow() < deadline_; ++attempt) {
        Packet packet = {{version2 | controlMode, opcode, aaBig(++sequence_), 0, aaBig(association), 0,
                          aaBig(u16(data.size()))}};
        const size_t padded = (data.copy(packet.data, sizeof packet.data) + 3) / 4 * 4;
        if (send(socket_.get(), &packet, sizeof(Header) + padded, 0) < 0)
            break;
        if (auto answer = collect(opcode, isRefused))
            return answer;
    }
    return {};
}

// Joins the fragments of the answer to the last question, which may come in any order.
std::optional<std::string> Query::collect(u8 opcode, bool& isRefused)
{
    std::map<size_t, std::string> fragments;
    std::optional<size_t> total;
    for (u64 now = aaNow(), end = std::min(now + aaSecond, deadline_); now < end; now = aaNow()) {
        pollfd wait = {socket_.get(), POLLIN, 0};
        poll(&wait, 1, int((end - now) / aaMillisecond) + 1);
        Packet packet;
        const Header& header = packet.header;
        const ssize_t length = recv(socket_.get(), &packet, sizeof packet, 0);
        if ((isRefused = length < 0 && errno != EAGAIN && errno != EINTR))
            break;
        if (length < ssize_t(sizeof header) || (header.versionAndMode & modeMask) != controlMode ||
            (header.opcode & ~(isError | hasMore)) != (isResponse | opcode) ||
            aaBig(header.sequence) != sequence_)
            continue;
        const size_t offset = aaBig(header.offset), count = aaBig(header.count);
        if ((isRefused = header.opcode & isError || !aaFits(u64(length), sizeof header, 1, count) ||
                         fragments.size() == mostFragments))
            break;
        fragments[offset].assign(packet.data, count);
        if (!(header.opcode & hasMore))
            total = offset + count;
        std::string whole;
        for (const auto& [at, fragment] : fragments)
            if (at == whole.size())
                whole += fragment;
        if (whole.size() == total)
            return whole;
    }
    return {};
}

} // namespace sntp
