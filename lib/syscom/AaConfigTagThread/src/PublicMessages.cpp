// Creates and sends the messages for public tags. Their words are in host order, because they do not leave
// the node.
#include "AaConfigTagMessages.h"
#include "AaConfigTagInternal.h"
#include "AaConfigTagLock.h"
#include "AaMessage.h"
#include "Print.h"
#include "PublicMessages.h"
#include <cstring>

u32 aaTagMasterSicad()
{
    return AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL);
}

// Returns a message that the caller owns, or null if an argument is missing or no message could be
// created. A length of 0 is refused, so a tag without a value cannot be sent this way.
static void* AaConfigTagPeparePublicSetNotif(const char* name, const void* value, u32 length, u32 type,
                                             u32 receiver)
{
    if (!name || !value || !length || !type || !receiver) {
        print.err("%s: Invalid argument, name: %p, value: %p, length: %d, type: %d, destSicad: 0x%08X",
                  __func__, name, value, length, type, receiver);
        return nullptr;
    }
    // The value follows the 88 bytes of the fixed part directly: a u32 value makes a payload of 92
    // bytes.
    AaMessage message =
        AaMessage::create(AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG, sizeof(PublicSetNotif) + length, receiver);
    if (auto* notif = reinterpret_cast<PublicSetNotif*>(message.payload())) {
        aaCopyText(notif->name, name);
        notif->length = length;
        notif->type = type;
        std::memcpy(notif->value, value, length);
    }
    return message.release();
}

static void* AaConfigTagPreparePublicDeleteNotif(const char* name, u32 receiver)
{
    if (!name || !receiver) {
        print.err("%s: Invalid argument, name: %p, destSicad: 0x%08X", __func__, name, receiver);
        return nullptr;
    }
    // The whole field is the payload, so it is zeroed first and no stray stack bytes follow the
    // name.
    char field[AACONFIG_TAG_NAME_SIZE] = {};
    aaCopyText(field, name);
    return AaMessage::with(AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG, field, receiver).release();
}

// The send functions below call through this pointer and the next one, so assigning another
// function changes how their messages are made. A replacement must return a message that the
// caller may own, or null.
AA_API void* (*aaConfigTagPeparePublicSetNotif)(const char*, const void*, u32, u32, u32);
void* (*aaConfigTagPeparePublicSetNotif)(const char*, const void*, u32, u32,
                                         u32) = AaConfigTagPeparePublicSetNotif;
AA_API void* (*aaConfigTagPreparePublicDeleteNotif)(const char*, u32);
void* (*aaConfigTagPreparePublicDeleteNotif)(const char*, u32) = AaConfigTagPreparePublicDeleteNotif;

bool aaSendPublicSet(const char* name, const void* value, u32 length, u32 type, u32 receiver, u32 sender)
{
    constexpr const char* function = "AaConfigTagSendPublicSetNotif";
    // The tag thread's address is 0 until it can receive, so a change made before that is refused
    // here.
    if (!sender) {
        print.err("%s: Invalid senderSicad 0x%08x", function, sender);
        return false;
    }
    // Takes over the released message, so that it has an owner on every path from here.
    AaMessage message(aaConfigTagPeparePublicSetNotif(name, value, length, type, receiver));
    if (!message) {
        print.err("%s: AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG could not be created", function);
        return false;
    }
    print.dbg("%s: send %s to 0x%08x", function, name, receiver);
    return message.send(sender);
}

bool aaSendPublicDelete(const char* name, u32 receiver, u32 sender)
{
    constexpr const char* function = "AaConfigTagSendPublicDeleteNotif";
    if (!sender) {
        print.err("%s: Invalid senderSicad 0x%08x", function, sender);
        return false;
    }
    AaMessage message(aaConfigTagPreparePublicDeleteNotif(name, receiver));
    if (!message) {
        print.err("%s: AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG could not be created", function);
        return false;
    }
    print.dbg("%s: send %s to 0x%08x", function, name, receiver);
    return message.send(sender);
}

// Stops at the first tag that cannot be sent; those before it have already gone out. Without any
// public tags the result is true. The lock is held for the whole loop, so local changes wait until
// the last tag is sent.
bool aaSendAllPublicSets(u32 receiver, u32 sender)
{
    const AaConfigTagLock lock; // later changes must be sent after these
    return std::ranges::all_of(aaTagPublicTags(), [=](const SAaConfigTagData& tag) {
        return aaSendPublicSet(tag.name, tag.value, tag.length, tag.type, receiver, sender);
    });
}
