#include "Rules.h"
#include <algorithm>
#include <cerrno>
#include <cstring>

namespace AaNet {

namespace {
constexpr int shortestName = 4, longestName = AANET_USERNAME_SIZE - 1;
constexpr size_t longestVsftpdEntry = 399, longestDirectory = longestVsftpdEntry - (sizeof "local_root=" - 1);
constexpr std::string_view sftpHome = "/upload";

bool isAlphanumeric(std::string_view name) // independent of the locale
{
    return std::ranges::all_of(name, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    });
}

// Whether the directory can be written into a field of /etc/passwd and a line of the account's vsftpd file.
bool fitsAccountFiles(std::string_view directory)
{
    return directory.size() <= longestDirectory &&
           std::ranges::none_of(directory, [](u8 c) { return c == ':' || c < ' ' || c == '\x7F'; });
}

} // namespace

EAaNetRet aaNetTranslateStatus(u32 status)
{
    switch (status) {
    case EAaNetStatus_Ok:
        return EAaNetRet_Ok;
    case EAaNetStatus_InvalidParameter:
        return EAaNetRet_InvalidParameter;
    case EAaNetStatus_Error:
        return EAaNetRet_Error;
    case EAaNetStatus_InvalidUser:
        return EAaNetRet_InvalidUser;
    case EAaNetStatus_PasswordMismatch:
        return EAaNetRet_PasswordMismatch;
    case EAaNetStatus_PasswordRejected:
        return EAaNetRet_PasswordRejected;
    }
    print.inf("%s: Unexpected (possibly deprecated) status = %d, returning EAaNetRet_Error!", __func__,
              status);
    return EAaNetRet_Error;
}

EAaNetStatus aaNetTranslatePEXO(EAaPEXORet result)
{
    switch (result) {
    case EAaPEXORet_Ok:
        return EAaNetStatus_Ok;
    case EAaPEXORet_InvalidArgument:
        return EAaNetStatus_InvalidParameter;
    case EAaPEXORet_UserUnknown:
        return EAaNetStatus_InvalidUser;
    case EAaPEXORet_PasswordRefused:
        return EAaNetStatus_PasswordMismatch;
    case EAaPEXORet_PasswordRefusedWithMessage:
        return EAaNetStatus_PasswordRejected;
    case EAaPEXORet_NotSupported:
        print.inf("%s: This functionality is not supported on this target!", __func__);
        [[fallthrough]];
    default:
        return EAaNetStatus_Error;
    }
}

bool aaNetIsUserAuthTokenChangeSupported(std::string_view username)
{
    return username == maintenanceUser || username == serviceUser;
}

EAaNetStatus aaNetCheckUsername(const char* username)
{
    if (!username)
        return print.fail(EAaNetStatus_InvalidParameter, "%s: Parameter username is a NULL pointer!",
                          __func__);
    if (!*username)
        return print.fail(EAaNetStatus_InvalidParameter, "%s: Parameter username is an empty string!",
                          __func__);
    if (const size_t length = strlen(username); length < shortestName || length > longestName)
        return print.fail(EAaNetStatus_InvalidParameter,
                          "%s: length of username <QOXMCU_40>%s</QOXMCU_40> (%zu) is not in range [%d,%d]!",
                          __func__, username, length, shortestName, longestName);
    return EAaNetStatus_Ok;
}

static void tellMissing(u32 severity, const char* function, const char* username)
{
    print(severity,
          "%s: Failed to get passwd entry of user <QOXMCU_40>%s</QOXMCU_40> (length: %zu)! (errno = %d: %m)",
          function, username, strlen(username), errno);
}

bool userExists(const char* function, const char* username)
{
    if (findUser(username))
        return true;
    tellMissing(EAaSysLogSeverityLevel_Err, function, username);
    return false;
}

EAaNetStatus aaNetFTPCheckAddUserParams(const char* username, const char* password, const char* directory)
{
    if (const EAaNetStatus status = aaNetCheckUsername(username))
        return status;
    const std::string_view name = username;
    if (name == "root" || aaNetIsUserAuthTokenChangeSupported(name))
        return print.fail(EAaNetStatus_InvalidParameter,
                          "%s: adding user <QOXMCU_40>%s</QOXMCU_40> is not allowed!", __func__, username);
    if (name != anonymousUser) {
        if (!password || !*password)
            return print.fail(EAaNetStatus_InvalidParameter,
                              "%s: password is GLO_NULL or empty string for non-anonymous user!", __func__);
        if (const size_t length = strlen(password); length > longestPassword)
            return print.fail(EAaNetStatus_InvalidParameter,
                              "%s: length of password is %zu, it is not in range [1,%d]!", __func__, length,
                              longestPassword);
    }
    if (!directory || !*directory)
        return print.fail(EAaNetStatus_InvalidParameter, "%s: working_directory is GLO_NULL or empty string!",
                          __func__);
    if (!fitsAccountFiles(directory))
        return print.fail(
            EAaNetStatus_InvalidParameter,
            "%s: working_directory has more than %zu characters, a colon or a control character!", __func__,
            longestDirectory);
    if (directory == sftpHome && !name.starts_with("sftp"))
        print.wrn(
            "%s: Trying to add SFTP user but username <QOXMCU_40>%s</QOXMCU_40> doesn't start with \"sftp\"!",
            __func__, username);
    if (!isAlphanumeric(name))
        return print.fail(EAaNetStatus_InvalidParameter,
                          "%s: Parameter username does not consist only of alphanumeric characters!",
                          __func__);
    if (findUser(username))
        return print.fail(
            EAaNetStatus_InvalidUser,
            "%s: Username <QOXMCU_40>%s</QOXMCU_40> (length: %zu) already exists in the system!", __func__,
            username, name.size());
    print.dbg("%s: Parameters for new user account are correct.", __func__);
    return EAaNetStatus_Ok;
}

EAaNetStatus aaNetCheckDeleteUserParams(const char* username)
{
    if (const EAaNetStatus status = aaNetCheckUsername(username))
        return status;
    const std::optional<User> user = findUser(username);
    if (!user)
        tellMissing(EAaSysLogSeverityLevel_Wrn, __func__, username);
    else if (user->gecos == (user->home == sftpHome ? sftpGecos : ftpGecos) && !strchr(username, '/'))
        return EAaNetStatus_Ok;
    else if (user->home == sftpHome)
        print.wrn("%s: Trying to delete SFTP user but <QOXMCU_40>%s</QOXMCU_40> is not SFTP account!",
                  __func__, username);
    else
        print.wrn("%s: Trying to delete FTP user but <QOXMCU_40>%s</QOXMCU_40> is not FTP account!", __func__,
                  username);
    return EAaNetStatus_InvalidParameter;
}

} // namespace AaNet
