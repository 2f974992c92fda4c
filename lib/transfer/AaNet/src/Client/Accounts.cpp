// The calls that add and remove FTP accounts.
#include "Exchange.h"

using namespace AaNet;

namespace {

struct NewAccount {
    const char *name, *password, *directory;
    bool writeAccess;
    const SAaNetFTPVsftpdOptions* options;

    static NewAccount in(const char* directory, const char* name, const char* password,
                         const SAaNetFTPVsftpdOptions* options = nullptr)
    {
        const bool isAnonymous = name && strcmp(name, anonymousUser) == 0;
        return {name, isAnonymous ? "" : password, directory, isAnonymous, options};
    }
    static NewAccount inRaml(const char* name, const char* password,
                             const SAaNetFTPVsftpdOptions* options = nullptr)
    {
        return {name, password ? password : "", ramlDirectory, true, options};
    }

    EAaNetStatus check(const char* function) const
    {
        const EAaNetStatus status = aaNetFTPCheckAddUserParams(name, password, directory);
        if (status)
            print.err("%s: parameter check failed. See previous logs for details.", function);
        return status;
    }
};

EAaNetStatus aaNetFtpSendAddUserMessage(const NewAccount& account)
{
    static constexpr Exchange exchange{
        AANET_FTP_CFG_ADDUSER_REQ_MSG,
        AANET_FTP_CFG_ADDUSER_RESP_MSG,
        "Failed to initialize AaSysCom communication: AaSysComComunicationInit() returned GLO_FALSE",
        "AaSysComMsgCreate() failed to create AANET_FTP_CFG_ADDUSER_REQ_MSG! (requestHndPtr=GLO_NULL)",
        "AaSysComMsgReceiveSelective() failed to receive AANET_FTP_CFG_ADDUSER_RESP_MSG! "
        "(responseHndPtr=GLO_NULL, timeout=30 sec)",
        "AaSysComMsgGetPayload() failed to get payload of AANET_FTP_CFG_ADDUSER_RESP_MSG! "
        "(responsePtr=GLO_NULL)",
        "AANET_FTP_CFG_ADDUSER_REQ_MSG sent, waiting for AANET_FTP_CFG_ADDUSER_RESP_MSG.",
        "received AANET_FTP_CFG_ADDUSER_RESP_MSG."};
    print.dbg("%s: preparing AANET_FTP_CFG_ADDUSER_REQ_MSG", __func__);
    print.dbg("%s: user <QOXMCU_40>%s</QOXMCU_40>, working directory <QOXMCU_40>%s</QOXMCU_40>, %s access, "
              "extendedOptions=%d, options=%p",
              __func__, account.name, account.directory, account.writeAccess ? "write" : "read-only",
              account.options != nullptr, static_cast<const void*>(account.options));
    const auto response = exchange.run<SAaNetFtpCfgAddUserReqMsg>(__func__, [&](auto& request) {
        aaCopyText(request.username, account.name);
        aaCopyText(request.password, account.password);
        aaCopyText(request.working_directory, account.directory);
        request.writeAccess = account.writeAccess;
        request.extendedOptions = account.options != nullptr;
        if (account.options)
            request.options = *account.options;
    });
    if (response && response->status)
        print.err("%s: Failed to add user <QOXMCU_40>%s</QOXMCU_40>! (status=%d)", __func__, account.name,
                  response->status);
    else if (response)
        print.inf("%s: User <QOXMCU_40>%s</QOXMCU_40> added successfully.", __func__, account.name);
    return statusOf(response);
}

EAaNetStatus add(const char* function, const NewAccount& account, const char* kind, const char* statusName)
{
    const EAaNetStatus status = aaNetFtpSendAddUserMessage(account);
    if (status)
        print.err("%s: failed to create FTP user <QOXMCU_40>%s</QOXMCU_40>%s! (%s=%d)", function,
                  account.name, kind, statusName, status);
    else
        print.dbg("%s: EXIT", function);
    return status;
}

EAaNetStatus aaNetFtpSendDeleteUserMessage(const char* username)
{
    static constexpr Exchange exchange =
        AANET_EXCHANGE(AANET_FTP_CFG_DELETEUSER, "failed", "Failed to initialize AaSysCom communication!");
    print.dbg("%s: executing deletion of a user <QOXMCU_40>%s</QOXMCU_40>", __func__, username);
    const auto response = exchange.run<SAaNetFtpCfgDeleteUserReqMsg>(
        __func__, [&](auto& request) { aaCopyText(request.username, username); });
    if (response && response->status)
        print.err("%s: Failed to delete user <QOXMCU_40>%s</QOXMCU_40> from user list, status=%d", __func__,
                  username, response->status);
    else if (response)
        print.inf("%s: User <QOXMCU_40>%s</QOXMCU_40> deleted successfully from user list!", __func__,
                  username);
    return statusOf(response);
}

} // namespace

u32 AaNetFTPVsftpdOptionsInit(SAaNetFTPVsftpdOptions* options)
{
    if (!options)
        return print.fail(EAaNetRet_InvalidParameter,
                          "%s: Parameter check failed! (NULL pointer to options structure)", __func__);
    constexpr u32 unset = AANET_FTP_OPTION_UNSET;
    *options = {0, unset, unset, unset, unset, unset};
    return EAaNetRet_Ok;
}

EAaNetStatus AaNetFTPConfigureAddUser(const char* username, const char* password,
                                      const char* workingDirectory)
{
    print.dbg("%s: ENTRY", __func__);
    const auto account = NewAccount::in(workingDirectory, username, password);
    const EAaNetStatus status = account.check(__func__);
    return status ? status : add(__func__, account, "", "aaNetRet");
}

EAaNetStatus AaNetFTPConfigureAddUserInRaml(const char* username, const char* password)
{
    print.dbg("%s: ENTRY", __func__);
    const auto account = NewAccount::inRaml(username, password);
    const EAaNetStatus status = account.check(__func__);
    return status ? status : add(__func__, account, " with write access to \"/raml\"", "aaNetRet");
}

EAaNetRet AaNetFTPConfigureAddUserExt(const char* username, const char* password,
                                      const char* workingDirectory, const SAaNetFTPVsftpdOptions* options)
{
    print.dbg("%s: ENTRY", __func__);
    const auto account = NewAccount::in(workingDirectory, username, password, options);
    if (const EAaNetStatus status = account.check(__func__))
        return aaNetTranslateStatus(status);
    if (!options)
        return print.fail(EAaNetRet_InvalidParameter, "%s: parameter check failed, options=GLO_NULL",
                          __func__);
    return aaNetTranslateStatus(add(__func__, account, " with options structure", "aaNetStatus"));
}

EAaNetRet AaNetFTPConfigureAddUserInRamlExt(const char* username, const char* password,
                                            const SAaNetFTPVsftpdOptions* options)
{
    print.dbg("%s: ENTRY for user <QOXMCU_40>%s</QOXMCU_40>", __func__, username ? username : "null");
    const auto account = NewAccount::inRaml(username, password, options);
    if (const EAaNetStatus status = account.check(__func__))
        return aaNetTranslateStatus(status);
    if (!options)
        return print.fail(EAaNetRet_InvalidParameter, "%s: parameter check failed, options=NULL", __func__);
    return aaNetTranslateStatus(
        add(__func__, account, " with write access to \"/raml\" and options structure", "aaNetRet"));
}

EAaNetStatus AaNetFTPConfigureDeleteUser(const char* username)
{
    print.dbg("%s: IN Try to delete user <QOXMCU_40>%s</QOXMCU_40>", __func__, username ? username : "null");
    if (const EAaNetStatus status = aaNetCheckDeleteUserParams(username))
        return status;
    const EAaNetStatus status = aaNetFtpSendDeleteUserMessage(username);
    if (status)
        print.err("%s: Failed to delete FTP user <QOXMCU_40>%s</QOXMCU_40>! (aaNetStatus=%d)", __func__,
                  username, status);
    else
        print.dbg("%s: EXIT", __func__);
    return status;
}

EAaNetStatus AaNetSftpAddUser(...)
{
    print.inf("%s: SFTP is not supported on this platform. No changes will be made.", __func__);
    return EAaNetStatus_Ok;
}

EAaNetStatus AaNetSftpDeleteUser(...)
{
    print.inf("%s: SFTP not supported on this platform. No changes will be made.", __func__);
    return EAaNetStatus_Ok;
}
