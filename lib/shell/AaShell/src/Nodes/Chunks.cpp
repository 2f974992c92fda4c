#include "Chunks.h"
#include "AaSysComAsk.h"
#include "AaSysComMsg.h"
#include "AaSysComPoolRoom.h"
#include "AaTagValues.h"
#include <lz4frame.h>

namespace {
constexpr size_t mostText = 65360;       // fits a message even if compression makes it larger
constexpr size_t leastCompressed = 4096; // compressing shorter text isn't worth it
constexpr size_t mostUnpacked = 65536;   // the largest size that a received frame may declare

// Returns an empty string after a failure.
std::string frameOf(const std::string& text)
{
    std::string frame(LZ4F_compressFrameBound(text.size(), nullptr), '\0');
    const size_t size = LZ4F_compressFrame(frame.data(), frame.size(), text.data(), text.size(), nullptr);
    frame.resize(LZ4F_isError(size) ? 0 : size);
    return frame;
}

// Waits for room, because a command can print faster than the link sends.
bool awaitRoomInPool(size_t size)
{
    constexpr u32 patienceMs = 1000;
    return aaSysComPoolAwaitRoom(patienceMs, size) || aaSysComPoolHasRoomFor(nullptr, size, AASHELL_SIC_CPID);
}

AaMessage chunkFor(TAaSysComSicad requester, TAaSysComMsgId id, const SAaShellCmdExecChunk& head,
                   const std::string& data)
{
    AaMessage chunk(AaSysComMsgCreate(id, u32(sizeof head + data.size()), requester));
    if (chunk) {
        aaStore(chunk.payload(), head);
        data.copy(reinterpret_cast<char*>(chunk.payload()) + sizeof head, data.size());
        AaSysComMsgSetDeliveryOrderBit(chunk.get());
        AaSysComMsgSetApf(chunk.get(), AaSysComApf_Big);
    }
    return chunk;
}
} // namespace

bool aaShellMayCompress()
{
    return aaTagU32("qox.service.aashell.lz4f.compression.disabled").value_or(0) == 0;
}

ChunkOutput::ChunkOutput(TAaSysComSicad requester, bool compress)
    : SAaShellOutput{aaShellOutputVPrint, write}, requester_(requester), compress_(compress)
{
    constexpr u32 stackSize = 4096, priority = 10;
    aaShellOutputSet(this);
    renewPatience();
    aaShellSetAskersPatience(&patience_);
    if (AaSysComEuCreateAndStartExternalJoin(&reminder_, "AaShellReminder", remind, stackSize,
                                             EAaProEuSchedulingPolicy_Background, priority, 0, this, 0))
        reminder_ = 0;
}

ChunkOutput::~ChunkOutput()
{
    aaShellOutputClear();
    aaShellSetAskersPatience(nullptr);
    endReminder();
}

void ChunkOutput::renewPatience()
{
    patience_ = requesterHasLeft_ ? ShellDeadline()
                                  : aaShellWithin(std::chrono::milliseconds(shellLongestPatienceMs));
}

u32 ChunkOutput::remind(void* output)
{
    constexpr std::chrono::milliseconds interval(500); // a quarter of a requester's usual time-out
    auto& self = *static_cast<ChunkOutput*>(output);
    const AaAsker own;
    while (!self.ended_.try_acquire_for(interval) && own &&
           self.patience_.load() > std::chrono::steady_clock::now()) {
        own.send(chunkFor(self.requester_, AASHELL_CMD_EXEC_IND_MSG, {}, ""));
        const AaMessage answer = own.await({AASHELL_CMD_EXEC_IND_MSG}, 0);
        if (!answer || answer.sender() != self.requester_)
            continue;
        self.requesterHasLeft_ = answer.as<SAaShellCmdExecChunk>().status != 0;
        self.renewPatience();
    }
    return 0;
}

void ChunkOutput::endReminder()
{
    constexpr u32 noLimit = 0;
    if (!reminder_)
        return;
    const AaCancelGuard cancel;
    ended_.release();
    AaProEuWaitForEu(std::exchange(reminder_, 0), noLimit);
}

void ChunkOutput::finish(i32 failure)
{
    endReminder();
    if (failure) {
        send(AASHELL_CMD_EXEC_IND_MSG);
        text_.clear();
        status_ = failure;
    }
    send(AASHELL_CMD_EXEC_RESP_MSG);
}

void ChunkOutput::write(SAaShellOutput* output, const char* data, u32 length)
{
    auto& self = *static_cast<ChunkOutput*>(output);
    for (std::string_view rest(data, length); !rest.empty() && !self.status_;) {
        if (self.text_.size() < mostText) {
            const std::string_view piece = rest.substr(0, mostText - self.text_.size());
            self.text_ += piece;
            rest.remove_prefix(piece.size());
            continue;
        }
        if (awaitRoomInPool(self.text_.size()))
            self.send(AASHELL_CMD_EXEC_IND_MSG);
        else
            self.status_ = shellBadAnswer;
        self.text_.clear();
    }
}

void ChunkOutput::send(TAaSysComMsgId id)
{
    const std::string frame = compress_ && text_.size() >= leastCompressed ? frameOf(text_) : "";
    if (frame.empty() && (compress_ || !text_.empty()))
        text_ += '\0';
    if (text_.empty())
        print.inf("%s: No data to send, data: %p, size %zu", "AaShellSicOutputSendMsg",
                  static_cast<void*>(text_.data()), text_.size());
    const std::string& data = frame.empty() ? text_ : frame;
    print.dbg("%s: status = %d, compressedSize = %u, uncompressedSize = %u", "AaShellSicOutputSendMsg",
              status_, u32(frame.size()), u32(text_.size()));
    const SAaShellCmdExecChunk head{i32(aaBig(u32(status_))), aaBig(u32(frame.size())),
                                    aaBig(u32(text_.size()))};
    AaMessage chunk = chunkFor(requester_, id, head, data);
    if (!chunk)
        return print.wrn("%s: AaSysComMsgGetPayload failed", "AaShellSicOutputSendMsg");
    const TAaSysComNid own = AaSysComGetOwnNid();
    chunk.send(aaSysComAddress(AASHELL_SIC_CPID, own ? own : AASYSCOM_NODE_LOCAL));
    renewPatience();
}

ReceivedChunk::ReceivedChunk(const AaMessage& message)
    : head_(message.as<SAaShellCmdExecChunk>()),
      data_(message.payload() + sizeof head_, message.payload() + message.size())
{
    if (!AaSysComIsHostAndMsgEndianSame(message.get()))
        AaSysComEnd32Swap(&head_, sizeof head_ / sizeof(u32));
}

i32 ReceivedChunk::printToShell() const
{
    print.dbg("%s: status = %d, compressedSize = %u, uncompressedSize = %u",
              "AaShellServerSicHandleCmdExecMsg", head_.status, head_.compressedSize, head_.uncompressedSize);
    if (head_.status) {
        AaShellPrint("Execution status: %d\r\n", head_.status);
        return head_.status;
    }
    if (head_.compressedSize)
        return printFrame();
    if (head_.uncompressedSize)
        AaShellPrintData(data_.data(), u32(std::min<size_t>(head_.uncompressedSize - 1, data_.size())));
    return 0;
}

i32 ReceivedChunk::printFrame() const
{
    static constexpr char step[] = "AaShellServerSicHandleCompressedData";
    constexpr int damaged = 3, invalidSizes = 4;
    const auto failed = [](int reason) {
        print.wrn("%s: AaShellCompressionDecompress failed, %d", step, reason);
        AaShellPrint("Data decompression failed, %d\r\n", reason);
        return shellBadAnswer;
    };
    if (!aaShellMayCompress()) {
        print.wrn("%s: Received data is compressed but compression is disabled", step);
        AaShellPrint("Internal error: data compression is disabled\r\n");
        return shellBadAnswer;
    }
    size_t packed = head_.compressedSize, unpacked = head_.uncompressedSize;
    if (packed > data_.size() || !unpacked || unpacked > mostUnpacked)
        return failed(invalidSizes);
    std::string text(unpacked, '\0');
    LZ4F_dctx* context = nullptr;
    if (LZ4F_isError(LZ4F_createDecompressionContext(&context, LZ4F_VERSION)))
        return failed(damaged);
    const size_t missing = LZ4F_decompress(context, text.data(), &unpacked, data_.data(), &packed, nullptr);
    LZ4F_freeDecompressionContext(context);
    if (missing) // an error, or an incomplete frame
        return failed(damaged);
    AaShellPrintData(text.data(), u32(unpacked));
    return 0;
}
