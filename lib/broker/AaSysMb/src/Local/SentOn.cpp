#include "SentOn.h"
#include "AaSysMb.h"
#include "AaSysTime.h"
#include "Print.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr size_t mostBytes = 4 << 20; // a server can be silent for half a minute

using Item = AaMbSentOn::Item;

size_t bytesOf(const Item& item)
{
    return sizeof item + item.data.size();
}

TAaSysComMsgId answerTo(TAaSysComMsgId command)
{
    switch (command) {
    case AASYSMB_PUBL_CMD_MSG:
        return AASYSMB_FWD_CMD_MSG;
    case AASYSMB_SUBS_CMD_MSG:
        return AASYSMB_SND_CMD_MSG;
    case AASYSMB_UNPUBL_CMD_MSG:
        return AASYSMB_DEL_CMD_MSG;
    default:
        return command;
    }
}

bool isAnswered(const Item& item, const AaMbCommand& answer)
{
    const SAaSysMbHeader &sent = item.header, &back = answer.header;
    return answerTo(item.id) == answer.id && sent.sicad == back.sicad && sent.msgId == back.msgId &&
           sent.oper == back.oper && sent.zone == back.zone && sent.size == back.size &&
           (item.data.empty() || memcmp(item.data.data(), answer.data, item.data.size()) == 0);
}

bool isOfPublication(TAaSysComMsgId id)
{
    return id == AASYSMB_PUBL_CMD_MSG || id == AASYSMB_UNPUBL_CMD_MSG;
}

// Whether an item that was lost would undo a newer one of the same client if it was sent again.
bool wouldUndo(const Item& lost, const Item& newer)
{
    const SAaSysMbHeader &a = lost.header, &b = newer.header;
    if (a.sicad != b.sicad || (lost.id == AASYSMB_PUBL_CMD_MSG && a.oper == EAaSysMbPublMode_NotKept))
        return false;
    return lost.id == AASYSMB_FLUSH_CMD_MSG || newer.id == AASYSMB_FLUSH_CMD_MSG ||
           (a.msgId == b.msgId && isOfPublication(lost.id) == isOfPublication(newer.id));
}

} // namespace

AaMessage AaMbSentOn::Item::message(TAaSysComSicad receiver) const
{
    AaMessage command(aaMbCreate(id, header, receiver, data.data()));
    if (command) {
        AaSysComMsgSetSender(command.get(), header.sicad);
        AaSysComMsgSetApf(command.get(), aaMbFormat(header.rsv));
    }
    return command;
}

void AaMbSentOn::add(Item item)
{
    if (items_.empty())
        isFullTold_ = false;
    item.ticks = AaTicks64Get();
    bytes_ += bytesOf(item);
    items_.push_back(std::move(item));
    for (; bytes_ > mostBytes; items_.pop_front()) {
        if (!std::exchange(isFullTold_, true))
            print.wrn("%s: The server has been silent for long, the oldest commands for it may get lost",
                      "AaSysMbLocal");
        bytes_ -= bytesOf(items_.front());
    }
}

void AaMbSentOn::cameBack(const AaMbCommand& answer)
{
    const auto found = std::find_if(items_.begin(), items_.end(),
                                    [&](const Item& item) { return isAnswered(item, answer); });
    if (found == items_.end())
        return;
    bytes_ -= bytesOf(*found);
    const auto outdated = std::remove_if(items_.begin(), found, [&](const Item& lost) {
        const bool isOutdated = wouldUndo(lost, *found);
        bytes_ -= isOutdated ? bytesOf(lost) : 0;
        return isOutdated;
    });
    items_.erase(outdated, found + 1);
}

AaMbSentOn::Items AaMbSentOn::take(u64 beforeTicks)
{
    Items taken;
    for (; !items_.empty() && items_.front().ticks < beforeTicks; items_.pop_front()) {
        bytes_ -= bytesOf(items_.front());
        taken.push_back(std::move(items_.front()));
    }
    return taken;
}
