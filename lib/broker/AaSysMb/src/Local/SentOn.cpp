/*
 * Keeps the queue of unanswered commands, oldest first. add() appends with the current time. Both
 * ways of taking find an end position and let take() remove all before it, so an answered command
 * leaves together with every older one.
 */
#include "SentOn.h"
#include "AaClock.h"
#include "AaSysMb.h"
#include <algorithm>
#include <cstring>

namespace {

using Item = AaMbSentOn::Item;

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
    if (sent.sicad != back.sicad || sent.msgId != back.msgId || sent.zone != back.zone)
        return false;
    // The server also ends one-shot subscriptions itself. Then the sender is the server, not the client.
    if (answer.id == AASYSMB_UNSUBS_CMD_MSG && AaSysComMsgGetSender(answer.message) != back.sicad)
        return false;
    // A refusal comes back as a delete command but settles a publication, so a waiting unpublish
    // with the same ids must not match it.
    if (answer.id == AASYSMB_DEL_CMD_MSG && back.oper == aaMbOperRefused)
        return item.id == AASYSMB_PUBL_CMD_MSG;
    // The sizes are compared before the data, so memcmp() reads no more of the answer than its
    // header announces.
    return answerTo(item.id) == answer.id && sent.oper == back.oper && sent.size == back.size &&
           (item.data.empty() || memcmp(item.data.data(), answer.data, item.data.size()) == 0);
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

void AaMbSentOn::add(const AaMbCommand& command, TAaSysComSicad client)
{
    const auto* data = static_cast<const u8*>(command.data);
    const size_t size = command.id == AASYSMB_PUBL_CMD_MSG ? command.header.size : 0;
    Item& item = items_.emplace_back(Item{command.id, command.header, {data, data + size}, aaNow()});
    item.header.agent = aaMbAgentLocal; // a broker never sends on commands of this agent
    // message() later uses this field as the sender, and isAnswered() compares it with the one in
    // the answer.
    item.header.sicad = client;
    bytes_ += sizeof item + size;
}

AaMbSentOn::Items AaMbSentOn::takeUpTo(const AaMbCommand& answer)
{
    const auto answered = std::ranges::find_if(items_, [&](const Item& i) { return isAnswered(i, answer); });
    return answered == items_.end() ? Items() : take(answered + 1);
}

AaMbSentOn::Items AaMbSentOn::takeBefore(u64 moment)
{
    // If no item is that young, the end is items_.end() and the whole queue is taken.
    return take(std::ranges::find_if(items_, [=](const Item& item) { return item.sent >= moment; }));
}

AaMbSentOn::Items AaMbSentOn::take(std::deque<Item>::iterator end)
{
    Items taken(std::move_iterator(items_.begin()), std::move_iterator(end));
    items_.erase(items_.begin(), end);
    // Counts over the moved items, because those left in the deque had already lost their data.
    for (const Item& item : taken)
        bytes_ -= sizeof item + item.data.size();
    return taken;
}
