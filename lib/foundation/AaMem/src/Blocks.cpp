// Reads the properties of single blocks, and converts blocks to and from objects that identify them in every
// process.
#include "Pools.h"

#include <unistd.h>

// Finds a block's header from its payload and answers from its fields, or asks the handler of the
// pool that the header names. Most entry points report NULL arguments without ending the process
// and return a neutral value, while a damaged end mark or an unknown pool id is fatal. A block
// travels between processes as a pool id and an offset: one function fills in such an object, and
// its counterpart looks up the pool by that id and has the handler find the address.
#define HERE "AaMem_Block", __LINE__

static SAaMemBlockHeader* headerOf(void* payload)
{
    return static_cast<SAaMemBlockHeader*>(payload) - 1;
}

static void checkMark(const SAaMemBlockHeader* header, const char* caller, const char* file, i32 line)
{
    if (header->endMark != AAMEM_BLOCK_END_MARK)
        AaMemSysExceptionRaise(1, file, line, "%s - Invalid block handler endmark 0x%X (should be 0x%X)",
                               caller, header->endMark, AAMEM_BLOCK_END_MARK);
}

// The line is a parameter so that the report names the place of the call, not this function.
static SAaMemPrivPoolHndlr* poolOf(u32 poolId, const char* caller, i32 line)
{
    SAaMemPrivPoolHndlr* pool = aaMemPool(poolId);
    if (pool == nullptr)
        AaMemSysExceptionRaise(1, "AaMem_Block", line, "%s - Invalid pool id %i", caller, i32(poolId));
    return pool;
}

// Pure address arithmetic without any check, and the inverse of AaMemBlockPayloadGet. The result
// is meaningful only for the payload of a live block.
SAaMemBlockHeader* AaMemBlockBaseGet(void* payload)
{
    return headerOf(payload);
}

void* AaMemBlockPayloadGet(SAaMemBlockHeader* header)
{
    return header + 1;
}

// Gives the size that was requested, without header or guard bytes. The end mark is not checked.
u32 AaMemSizeGet(void* payload)
{
    if (payload != nullptr)
        return headerOf(payload)->size;
    AaMemSysExceptionRaise(0, HERE, "AaMemSizeGet - NULL pointer (ptr = %p)", payload);
    return 0;
}

void AaMemObjectClassSet(void* payload, const SAaMemObjectClass* objectClass)
{
    if (payload == nullptr || objectClass == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemObjectClassSet - NULL pointer (ptr = %p, objClass = %p)",
                               payload, static_cast<const void*>(objectClass));
        return;
    }
    SAaMemBlockHeader* header = headerOf(payload);
    checkMark(header, "AaMemObjectClassSet", HERE);
    // AaMemUnRef runs the destructor of a block outside pool 0 only in the process recorded here,
    // so the id must change together with the class.
    header->classPid = u32(getpid());
    header->objectClass = *objectClass;
}

SAaMemObjectClass* AaMemObjectClassGet(void* payload)
{
    if (payload == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemObjectClassGet - NULL pointer (ptr = %p)", payload);
        return nullptr;
    }
    checkMark(headerOf(payload), "AaMemObjectClassGet", HERE);
    // Points into the header, so it is valid only as long as the block. Writing through it does
    // not update classPid.
    return &headerOf(payload)->objectClass;
}

EAaMemRet AaMemBlockAddr2Obj(void* payload, SAaMemBlockObj* object)
{
    if (payload == nullptr || object == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemBlockAddr2Obj - NULL pointer (ptr = %p, blockObj = %p)",
                               payload, static_cast<void*>(object));
        return EAaMemRet_NullPointer;
    }
    SAaMemBlockHeader* header = headerOf(payload);
    checkMark(header, "AaMemBlockAddr2Obj", HERE);
    const SAaMemPoolHandler& handler = poolOf(header->poolId, "AaMemBlockAddr2Obj", __LINE__)->handler;
    // Pool 0 has no such operation, so its blocks end here.
    if (handler.addr2obj == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemBlockAddr2Obj - Address to object conversion in pool %i",
                               i32(header->poolId));
        return EAaMemRet_NotSupported;
    }
    handler.addr2obj(handler.opaque, header, object);
    // The handler fills in only its own part. The pool id is added here because AaMemBlockObj2Addr
    // needs it to find the pool again.
    object->poolId = header->poolId;
    return EAaMemRet_Ok;
}

EAaMemRet AaMemBlockObj2Addr(SAaMemBlockObj* object, void** payload)
{
    if (object == nullptr || payload == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemBlockObj2Addr - NULL pointer (ptr = %p, blockObj = %p)",
                               static_cast<void*>(payload), static_cast<void*>(object));
        return EAaMemRet_NullPointer;
    }
    const SAaMemPoolHandler& handler = poolOf(object->poolId, "AaMemBlockObj2Addr", __LINE__)->handler;
    if (handler.obj2addr == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemBlockObj2Addr - Object to address conversion in pool %i",
                               i32(object->poolId));
        return EAaMemRet_NotSupported;
    }
    SAaMemBlockHeader* header = nullptr;
    // An object that the handler refuses is an ordinary error, and the caller's pointer stays
    // unchanged. An address that is accepted but lacks the end mark is fatal.
    if (handler.obj2addr(handler.opaque, object, &header) != 0 || header == nullptr)
        return EAaMemRet_InvalidBlock;
    checkMark(header, "AaMemBlockObj2Addr", HERE);
    *payload = header + 1;
    return EAaMemRet_Ok;
}

// Lets a pool's free operation find its heap, since it receives nothing but the header.
void* AaMemPoolOpaqueGet(SAaMemBlockHeader* header)
{
    if (header == nullptr) {
        AaMemSysExceptionRaise(0, HERE, "AaMemPoolOpaqueGet - NULL pointer (blockPtr = %p)",
                               static_cast<void*>(header));
        return nullptr;
    }
    return poolOf(header->poolId, "AaMemPoolOpaqueGet", __LINE__)->handler.opaque;
}
