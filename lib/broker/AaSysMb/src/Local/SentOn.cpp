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

// What a command changes.
constexpr u32 publications = 1, subscriptions = 2;

u32 kindsOf(const Item& item)
{
    const SAaSysMbHeader& header = item.header;
    switch (item.id) {
    case AASYSMB_PUBL_CMD_MSG:
        return header.oper == EAaSysMbPublMode_NotKept ? 0 : publications;
    case AASYSMB_UNPUBL_CMD_MSG:
        return publications;
    case AASYSMB_FLUSH_CMD_MSG:
        return header.oper == EAaSysMbFlushMode_Publications    ? publications
               : header.oper == EAaSysMbFlushMode_Subscriptions ? subscriptions
                                                                : publications | subscriptions;
    default:
        return subscriptions;
    }
}

// Whether a command changes what the client has. A flush can be meant for all clients of the node.
bool concerns(const Item& item, TAaSysComSicad client)
{
    const TAaSysComSicad own = item.header.sicad;
    return own == client || (item.id == AASYSMB_FLUSH_CMD_MSG && AaSysComSicadGetCpid(own) == 0xFFFF);
}

// Whether a command that was lost would undo a newer one if it was sent again.
bool wouldUndo(const Item& lost, const Item& newer)
{
    const u32 changed = kindsOf(lost), changedLater = kindsOf(newer);
    if (!(changed & changedLater))
        return false;
    if (newer.id == AASYSMB_FLUSH_CMD_MSG)
        return concerns(newer, lost.header.sicad) && (changed & ~changedLater) == 0;
    return concerns(lost, newer.header.sicad) &&
           (lost.id == AASYSMB_FLUSH_CMD_MSG || lost.header.msgId == newer.header.msgId);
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
    while (bytes_ > mostBytes) {
        if (!std::exchange(isFullTold_, true))
            print.wrn("%s: The server has been silent for long, the oldest commands for it may get lost",
                      "AaSysMbLocal");
        const auto gone = leastNeeded();
        bytes_ -= bytesOf(*gone);
        items_.erase(gone);
    }
}

// A lost subscription is missed for good, and so is the only text of an id. A burst must not push them out.
AaMbSentOn::Items::iterator AaMbSentOn::leastNeeded()
{
    const Item& newest = items_.back();
    const auto isPublication = [](const Item& item) { return item.id == AASYSMB_PUBL_CMD_MSG; };
    auto found = std::find_if(items_.begin(), items_.end() - 1, [&](const Item& item) {
        return isPublication(item) && (kindsOf(item) == 0 || wouldUndo(item, newest));
    });
    if (found == items_.end() - 1)
        found = std::ranges::find_if(items_, isPublication);
    return found == items_.end() ? items_.begin() : found;
}

void AaMbSentOn::cameBack(const AaMbCommand& answer, const Singly& singly)
{
    const auto found = std::find_if(items_.begin(), items_.end(),
                                    [&](const Item& item) { return isAnswered(item, answer); });
    if (found == items_.end())
        return;
    const Item newer = std::move(*found);
    Items lost(std::move_iterator(items_.begin()), std::move_iterator(found)), left;
    items_.erase(items_.begin(), found + 1);
    for (Item& item : lost) {
        if (!wouldUndo(item, newer)) {
            left.push_back(std::move(item));
        } else if (item.id == AASYSMB_FLUSH_CMD_MSG && newer.id != AASYSMB_FLUSH_CMD_MSG) {
            std::erase_if(left, [&](const Item& older) { return wouldUndo(older, item); });
            for (Item& single : singly(item))
                if (!wouldUndo(single, newer)) {
                    single.ticks = item.ticks;
                    left.push_back(std::move(single));
                }
        }
    }
    putBack(std::move(left));
}

void AaMbSentOn::putBack(Items oldest)
{
    items_.insert(items_.begin(), std::move_iterator(oldest.begin()), std::move_iterator(oldest.end()));
    bytes_ = 0;
    for (const Item& item : items_)
        bytes_ += bytesOf(item);
}

AaMbSentOn::Items AaMbSentOn::take(u64 beforeTicks)
{
    const auto sentLater =
        std::ranges::find_if(items_, [&](const Item& i) { return i.ticks >= beforeTicks; });
    Items taken, left;
    for (auto item = items_.begin(); item != sentLater; ++item) {
        const bool mustWait =
            std::any_of(sentLater, items_.end(), [&](const Item& newer) { return wouldUndo(*item, newer); });
        (mustWait ? left : taken).push_back(std::move(*item));
    }
    items_.erase(items_.begin(), sentLater);
    putBack(std::move(left));
    return taken;
}
