#include "PublicTags.h"
#include "AaClock.h"
#include "AaConfigTagLock.h"
#include "EarlyTagTable.h"
#include "Print.h"
#include "TagApi.h"
#include <cstring>
#include <new>

namespace {

// A returning delete that takes longer is lost.
constexpr u64 returnTime = 10 * aaSecond;

EAaConfigRet setPublic(const char* name, const void* value, u32 length, u32 type)
try {
    if (aaUseEarlyTagTable)
        return aaTagSetData(name, value, length, type, 1);
    AaConfigTagLock lock;
    const u32 sender = aaTagThreadSicad();
    if (sender && !aaSendPublicSet(name, value, length, type, aaTagMasterSicad(), sender))
        return EAaConfigRet_SendFailed;
    if (sender)
        aaOwnTagChanges().set(name);
    return aaTagSetData(name, value, length, type, 1);
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}

} // namespace

OwnChanges& aaOwnTagChanges()
{
    static auto* const changes = new OwnChanges;
    return *changes;
}

void OwnChanges::deleted(const std::string& name)
{
    Deletes& deletes = deletes_[name];
    const u64 time = aaNow();
    if (time - deletes.time > returnTime)
        deletes = {};
    ++deletes.inFlight;
    deletes.time = time;
}

void OwnChanges::set(const std::string& name)
{
    if (!isSynchronised_)
        unsynchronised_.insert(name);
    if (auto known = deletes_.find(name); known != deletes_.end())
        known->second.overtaken = known->second.inFlight;
}

bool OwnChanges::deleteReturned(const std::string& name)
{
    auto known = deletes_.find(name);
    if (known == deletes_.end())
        return true;
    Deletes& deletes = known->second;
    const bool isOvertaken = deletes.overtaken > 0;
    deletes.overtaken -= isOvertaken;
    if (--deletes.inFlight == 0)
        deletes_.erase(known);
    return !isOvertaken;
}

void OwnChanges::synchronised()
{
    isSynchronised_ = true;
    unsynchronised_.clear();
}

EAaConfigRet AaConfigTagPublicSetU32(const char* name, u32 value)
{
    if (!aaTagNameIsValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%08x, cpId = 0x%04x", __func__, name, value,
              aaTagThreadSicad() & 0xFFFF);
    return setPublic(name, &value, sizeof value, EAaConfigTagType_U32);
}

EAaConfigRet AaConfigTagPublicSetU16(const char* name, u16 value)
{
    if (!aaTagNameIsValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%04x, cpId = 0x%04x", __func__, name, value,
              aaTagThreadSicad() & 0xFFFF);
    return setPublic(name, &value, sizeof value, EAaConfigTagType_U16);
}

EAaConfigRet AaConfigTagPublicSetString(const char* name, const char* value, u32 length)
{
    if (!aaTagNameIsValid(name) || !aaTagValueIsValid(value, length))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = '%.*s', length = %u, cpId = 0x%04x", __func__, name, int(length),
              value, length, aaTagThreadSicad() & 0xFFFF);
    return setPublic(name, value, length, EAaConfigTagType_String);
}

EAaConfigRet AaConfigTagPublicSet(const char* name, const void* value, u32 length)
{
    if (!aaTagNameIsValid(name) || !aaTagValueIsValid(value, length))
        return EAaConfigRet_InvalidParameter;
    aaConfigTagLogData(__func__, Inf, name, value, length, EAaConfigTagType_Any);
    return setPublic(name, value, length, EAaConfigTagType_Any);
}

EAaConfigRet AaConfigTagPublicDelete(const char* name)
try {
    if (!aaTagNameIsValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = %s, cpId = 0x%04x", __func__, name, aaTagThreadSicad() & 0xFFFF);
    if (aaUseEarlyTagTable)
        return AaConfigTagDelete(name);
    AaConfigTagLock lock;
    const u32 sender = aaTagThreadSicad();
    if (!sender)
        return AaConfigTagDelete(name);
    if (!aaSendPublicDelete(name, aaTagMasterSicad(), sender))
        return EAaConfigRet_SendFailed;
    aaOwnTagChanges().deleted(name);
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}
