#include "StreamParser.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"

namespace testPort {
namespace {
constexpr char step[] = "aaTestPortSysComRx";
}

bool StreamParser::receive(std::span<const u8> bytes)
{
    const auto collect = [&](size_t size) {
        const size_t taken = std::min(size - collected_.size(), bytes.size());
        collected_.insert(collected_.end(), bytes.begin(), bytes.begin() + taken);
        bytes = bytes.subspan(taken);
        return collected_.size() == size;
    };
    while (!bytes.empty()) {
        if (collected_.size() < aaSysComHeaderSize) {
            if (!collect(aaSysComHeaderSize))
                break;
            if (!isValid(collected_.data())) {
                tellOutOfSync();
                reset();
                return false;
            }
        }
        if (collect(aaMsg::length(collected_.data()))) {
            handOn(collected_);
            reset();
        }
    }
    return true;
}

bool StreamParser::isValid(const u8* header) const
{
    const u32 receiver = aaMsg::receiver(header);
    if (aaMsg::id(header) && aaMsg::length(header) >= aaSysComHeaderSize && aaSysComNid(receiver) &&
        aaSysComCpid(receiver))
        return true;
    print_.wrn("%s(): %s:Header is not valid, id=0x%X rcv=0x%X snd=0x%X size=%d", step, name_.c_str(),
               aaMsg::id(header), receiver, aaMsg::sender(header), aaMsg::length(header));
    return false;
}

// Sends the message into the node. If it is refused, the stream continues with the next one.
void StreamParser::handOn(std::span<const u8> bytes)
{
    constexpr size_t longest = aaSysComHeaderSize + aaSysComMaxPayload;
    if (bytes.size() > longest)
        return print_.err("%s(): %s: Message is empty with no data!", step, name_.c_str());
    // Wait, because a tool may be faster than its receivers. If the pool stays full, wait only once.
    constexpr u32 patienceMs = 2000;
    if (aaSysComPoolHasRoom(longest))
        poolStaysShort_ = false;
    else if (!poolStaysShort_)
        poolStaysShort_ = !aaSysComPoolAwaitRoom(patienceMs, bytes.size());
    if (!aaSysComPoolHasRoomFor(bytes.data(), bytes.size(), cpid_))
        return;
    AaMessage message(aaSysComAdmitCopy(bytes.data(), bytes.size(), cpid_));
    if (!message)
        return;
    newest_ = (newest_ + 1) % lastHeaders_.size();
    std::copy_n(bytes.begin(), aaSysComHeaderSize, lastHeaders_[newest_].begin());
    if (keepSenders_ && aaSysComCpid(message.sender()))
        message.send();
    else
        message.send(aaSysComAddress(cpid_, AaSysComGetOwnNid()));
}

void StreamParser::tellOutOfSync() const
{
    constexpr int inHeader = 0, invalidHeader = -8;
    const char* name = name_.c_str();
    print_.dbg("%s(): %s:Out of sync, state %d failed with value %d", step, name, inHeader, invalidHeader);
    print_.dbg("%s(): %s:Internal: needed=%d collected=%d offset=%d missed=%d", step, name, 0,
               int(collected_.size()), 0, 0);
    if (AaConfigRadGetValue(print.featureId))
        AaSysLogPrintHD(EAaSysLogSeverityLevel_Dbg, collected_.data(), u32(collected_.size()),
                        "QOX/AaTestPort, '%s' Currently collected", name);
    print_.dbg("%s(): %s:Last parsed and handled messages (headers are only printed):", step, name);
    for (size_t age = 0; age < lastHeaders_.size(); ++age) {
        const auto& header = lastHeaders_[(newest_ + lastHeaders_.size() - age) % lastHeaders_.size()];
        const auto word = [&](size_t index) { return aaLoadBig<u32>(&header[index * sizeof(u32)]); };
        print_.dbg("%s(): %s:[%d] %08X %08X %08X %08X", step, name, int(age), word(0), word(1), word(2),
                   word(3));
    }
}
} // namespace testPort

using testPort::StreamParser;

i64 aaTestPortClientSysComRx(AaTestPortClientConnection* connection, u32 length, const void* bytes)
{
    if (!connection || !bytes)
        return -1;
    void*& state = connection->parser.state;
    if (!state)
        state = new StreamParser(testPort::clientPrint,
                                 {connection->name, aaTextLength(connection->name, sizeof connection->name)},
                                 connection->cpid, false);
    return static_cast<StreamParser*>(state)->receive({static_cast<const u8*>(bytes), length}) ? 0 : -1;
}

void aaTestPortClientSysComReset(SAaTestPortSysComParser* parser)
{
    if (parser)
        delete static_cast<StreamParser*>(std::exchange(parser->state, nullptr));
}
