// Service records in messages. Their words are big-endian, and the message format says so.
#include "AaSysMb.h"
#include "Registry.h"

namespace AaConfig::Svc {

constexpr u32 bigEndianFormat = 2;

// Converts in both directions, as swapping twice gives the same record. The name is text and stays
// as it is. A further u32 field of the record has to be added to this list, or hosts of different
// byte order will disagree about it.
static Record swappedIf(bool isNeeded, Record record)
{
    if (isNeeded)
        for (u32* word : {&record.majorVersion, &record.minorVersion, &record.scope, &record.sicad,
                          &record.eeId, &record.resend})
            *word = aaSwap(*word);
    return record;
}

Record recordOf(const Key& key)
{
    Record record{{}, key.majorVersion, key.minorVersion};
    aaCopyText(record.name, key.name.c_str());
    return record;
}

bool sendRecord(TAaSysComMsgId id, const Record& record, TAaSysComSicad receiver)
{
    AaMessage message = AaMessage::with(id, swappedIf(!aaHostIsBigEndian, record), receiver);
    if (message)
        AaSysComMsgSetApf2B(message.get());
    return message.send(mySicad);
}

bool publishRecord(TAaSysComMsgId id, const Record& record)
{
    const char* name = id == AACONFIG_SVC_REG_PUBLIC_REG_MSG ? "AACONFIG_SVC_REG_PUBLIC_REG_MSG"
                                                             : "AACONFIG_SVC_REG_PUBLIC_UNREG_MSG";
    // Every scope but the global one stays on the node, so a CE offer is never published to other
    // nodes from here.
    const u32 zone = record.scope == EAaConfigSvcScope_GLOBAL ? EAaSysMbZone_Global : EAaSysMbZone_Local;
    void* publication = AaSysMbPrepare(sizeof record, id, mySicad, EAaSysMbPublMode_NotKept, zone);
    if (!publication) {
        print.err("%s: AaSysMbPrepare for %s (mySicad=0x%08X) failed", __func__, name, mySicad.load());
        return false;
    }
    aaStore(publication, swappedIf(!aaHostIsBigEndian, record));
    if (const u32 status = AaSysMbSetApf(&publication, bigEndianFormat)) {
        print.err("%s: AaSysMbSetApf for %s failed with status = %d", __func__, name, status);
        // From AaSysMbPrepare on, the publication is held here. As it won't be published without
        // its format, it has to be given back.
        AaSysMbRecall(&publication);
        return false;
    }
    return AaSysMbPublish(&publication) == EAaSysMbRetVal_NoError;
}

bool publishWithdrawal(Offer offer)
{
    // The offer is a copy, so the caller's keeps its address. An offer whose address is on another
    // node keeps it here too, because receivers would otherwise put in the wrong node.
    if (offer.origin == Origin::ThisProcess && aaSysComIsOwnNode(nodeOf(offer)))
        offer.sicad = 0;
    return publishRecord(AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, offer);
}

std::optional<Record> readRecord(const AaMessage& message)
{
    Record record = swappedIf(!AaSysComIsHostAndMsgEndianSame(message.get()), message.as<Record>());
    // Checked before anything else reads the name, because keyOf and the prints take it as a
    // zero-terminated string.
    if (!aaTextEnds(record.name, sizeof record.name)) {
        print.err("%s: invalid service name", __func__);
        return std::nullopt;
    }
    // AASYSCOM_NODE_LOCAL means the sender's node, and so does a withdrawal without an address.
    if (const TAaSysComNid from = AaSysComSicadGetNid(message.sender());
        !record.sicad ||
        (AaSysComSicadGetNid(record.sicad) == AASYSCOM_NODE_LOCAL && !aaSysComIsOwnNode(from)))
        record.sicad = AaSysComSicadGet(AaSysComSicadGetCpid(record.sicad), from);
    return record;
}

} // namespace AaConfig::Svc
