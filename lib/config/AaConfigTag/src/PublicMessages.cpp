// Building and sending the messages of public tags. Their words are in host order: they do not leave the
// node.
#include "AaConfigTagMessages.h"
#include "AaSysCom.h"
#include "Print.h"
#include "PublicTags.h"
#include "TagStore.h"
#include <cstring>

u32 aaTagMasterSicad()
{
    return AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL);
}

// The whole field is written: the rest of a new message is not cleared.
static void putName(char* field, const char* name)
{
    std::memset(field, 0, AACONFIG_TAG_NAME_SIZE);
    std::memcpy(field, name, strnlen(name, AACONFIG_TAG_NAME_SIZE - 1));
}

static void* AaConfigTagPeparePublicSetNotif(const char* name, const void* value, u32 length, u32 type,
                                             u32 receiver)
{
    if (!name || !value || !length || !type || !receiver) {
        print.err("%s: Invalid argument, name: %p, value: %p, length: %d, type: %d, destSicad: 0x%08X",
                  __func__, name, value, length, type, receiver);
        return nullptr;
    }
    void* message =
        AaSysComMsgCreate(AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG, sizeof(PublicSetNotif) + length, receiver);
    auto* notif = message ? static_cast<PublicSetNotif*>(AaSysComMsgGetPayload(message)) : nullptr;
    if (notif) {
        putName(notif->name, name);
        notif->length = length;
        notif->type = type;
        std::memcpy(notif->value, value, length);
    } else if (message) {
        print.err("%s: AaSysComMsgGetPayload failed", __func__);
        AaSysComMsgDestroy(&message);
    }
    return message;
}

static void* AaConfigTagPreparePublicDeleteNotif(const char* name, u32 receiver)
{
    if (!name || !receiver) {
        print.err("%s: Invalid argument, name: %p, destSicad: 0x%08X", __func__, name, receiver);
        return nullptr;
    }
    void* message = AaSysComMsgCreate(AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG, AACONFIG_TAG_NAME_SIZE, receiver);
    auto* payload = message ? static_cast<char*>(AaSysComMsgGetPayload(message)) : nullptr;
    if (payload) {
        putName(payload, name);
    } else if (message) {
        print.err("%s: AaSysComMsgGetPayload failed", __func__);
        AaSysComMsgDestroy(&message);
    }
    return message;
}

AA_API void* (*aaConfigTagPeparePublicSetNotif)(const char*, const void*, u32, u32, u32);
void* (*aaConfigTagPeparePublicSetNotif)(const char*, const void*, u32, u32,
                                         u32) = AaConfigTagPeparePublicSetNotif;
AA_API void* (*aaConfigTagPreparePublicDeleteNotif)(const char*, u32);
void* (*aaConfigTagPreparePublicDeleteNotif)(const char*, u32) = AaConfigTagPreparePublicDeleteNotif;

bool aaSendPublicSet(const char* name, const void* value, u32 length, u32 type, u32 receiver, u32 sender)
{
    constexpr const char* function = "AaConfigTagSendPublicSetNotif";
    if (!sender) {
        print.err("%s: Invalid senderSicad 0x%08x", function, sender);
        return false;
    }
    void* message = aaConfigTagPeparePublicSetNotif(name, value, length, type, receiver);
    if (!message) {
        print.err("%s: AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG could not be created", function);
        return false;
    }
    print.dbg("%s: send %s to 0x%08x", function, name, receiver);
    AaSysComMsgSendS(&message, sender);
    return true;
}

bool aaSendPublicDelete(const char* name, u32 receiver, u32 sender)
{
    constexpr const char* function = "AaConfigTagSendPublicDeleteNotif";
    if (!sender) {
        print.err("%s: Invalid senderSicad 0x%08x", function, sender);
        return false;
    }
    void* message = aaConfigTagPreparePublicDeleteNotif(name, receiver);
    if (!message) {
        print.err("%s: AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG could not be created", function);
        return false;
    }
    print.dbg("%s: send %s to 0x%08x", function, name, receiver);
    AaSysComMsgSendS(&message, sender);
    return true;
}

bool aaSendAllPublicSets(u32 receiver, u32 sender)
{
    bool goOn = true;
    TagStore::instance().forEach([&](const char* name, u32 type, u32 isPublic, const std::string& value) {
        if (goOn && isPublic && !value.empty())
            goOn = aaSendPublicSet(name, value.data(), u32(value.size()), type, receiver, sender);
    });
    return goOn;
}

bool aaSendEmptyTagMessage(u16 id, u32 receiver, u32 sender)
{
    void* message = AaSysComMsgCreate(id, 0, receiver);
    if (!message)
        return false;
    AaSysComMsgSendS(&message, sender);
    return true;
}
