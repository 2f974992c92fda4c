// The API, for any process.
#include "AaPayloadWords.h"
#include "AaSysComAsk.h"
#include "Backup.h"

using namespace aaPostmortem;

namespace {

constexpr u32 patienceUs = 60'000'000;

TAaSysComSicad service()
{
    return AaSysComSicadGet(AAPOSTMORTEM_CPID, AASYSCOM_NODE_LOCAL);
}

u32 addItemToBackUpListRequest(const char* path, bool isDirectory)
{
    if (!path) {
        print.err("%s() filePath = GLO_NULL", "definePathLength");
        return AAPOSTMORTEM_INVALID_PATH;
    }
    const size_t length = strlen(path);
    if (length == 0 || length >= pathSize) {
        print.err("%s() filePath length(%d) not valid, MAX file path length = %d , MIN > 0",
                  "definePathLength", int(length), int(pathSize));
        return AAPOSTMORTEM_INVALID_PATH;
    }
    SAaPostmortemItem item{isDirectory, u32(length + 1)};
    aaCopyText(item.path, path);
    const AaAsker asker;
    if (!asker)
        print.err("%s() AaSysComEuUserRegister failed", __func__);
    else if (!asker.send(AaMessage::with(POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_REQ, item, service())))
        print.err("%s() POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_REQ creation failed", __func__);
    else if (const AaMessage answer = asker.await({POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_RSP}, patienceUs);
             answer.size() >= sizeof(u32))
        return aaPayloadWord(answer);
    else
        print.err("%s() POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_RSP not received", __func__);
    return AAPOSTMORTEM_FAILED;
}

} // namespace

u32 AaPostmortemAddFileToBackUpList(const char* path)
{
    return addItemToBackUpListRequest(path, false);
}

u32 AaPostmortemAddDirectoryToBackUpList(const char* path)
{
    return addItemToBackUpListRequest(path, true);
}

u32 AaPostmortemGenerateBackUpScript(void)
{
    constexpr u32 execute = 1;
    const AaAsker asker;
    if (!asker)
        print.err("%s: AaSysComComunicationInit failed", __func__);
    else if (!asker.send(AaMessage::with(POSTMORTEM_GENERATE_BACKUP_SCRIPT_REQ, execute, service())))
        print.err("%s: POSTMORTEM_GENERATE_BACKUP_SCRIPT_REQ creation failed", __func__);
    else if (const AaMessage answer = asker.await({POSTMORTEM_GENERATE_BACKUP_SCRIPT_RSP}, patienceUs);
             answer.size() >= sizeof(u32))
        return aaPayloadWord(answer);
    else
        print.err("%s: POSTMORTEM_GENERATE_BACKUP_SCRIPT_RSP not received", __func__);
    return AAPOSTMORTEM_FAILED;
}

u32 AaPostmortemInitEe(void)
{
    print.dbg("%s(): Initializing AaPostmortem for EE level.", __func__);
    return 0;
}

u32 AaPostmortemInitEeEarly(void)
{
    return AaPostmortemInitEe();
}

u32 AaPostmortemUninitEe(void)
{
    print.dbg("%s(): Uninitializing AaPostmortem for EE level.", __func__);
    return 0;
}
