// FTP and SFTP accounts. An account exists if /etc/passwd contains its line. That line is written last and
// removed first. So if the work is interrupted, no account remains that can log in outside its folder or with
// all commands.
#include "AaFormat.h"
#include "EtcFile.h"
#include "Handlers.h"
#include <crypt.h>
#include <filesystem>
#include <grp.h>
#include <sys/random.h>

namespace AaNet {
namespace {

constexpr uid_t ftpUid = 800, firstSftpUid = 10000, lastSftpUid = 11000;
constexpr char sftpGroup[] = "sftpusers4ru", vsftpdFolder[] = "/etc/vsftpd.d/", shadowPath[] = "/etc/shadow";

struct Account {
    const char *name, *password, *directory;
    bool mayWrite, isSftp;
    const SAaNetFTPVsftpdOptions* options; // NULL for none
};

// Returns the SHA-256 crypt hash, or an empty text on failure.
std::string aaNetEncryptPassword(const char* password)
{
    static constexpr std::string_view saltCharacters = // crypt refuses some other characters
        "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    u8 random[8];
    if (getentropy(random, sizeof random) != 0) {
        print.err("%s: Salt generation failed.", __func__);
        return {};
    }
    std::string setting = "$5$";
    for (const u8 byte : random)
        setting += saltCharacters[byte % saltCharacters.size()];
    const auto data = std::make_unique<crypt_data>();
    const char* const result = crypt_rn(password, (setting + "$").c_str(), data.get(), sizeof *data);
    std::string hash = result ? result : "";
    explicit_bzero(data.get(), sizeof *data);
    return hash;
}

std::optional<gid_t> groupOf(const Account& account)
{
    if (account.isSftp)
        return findGroup(sftpGroup);
    const group* const entry = AaNetGetGroupId();
    return entry ? std::optional(entry->gr_gid) : std::nullopt;
}

std::optional<uid_t> freeSftpUid()
{
    for (uid_t uid = firstSftpUid; uid <= lastSftpUid; ++uid) {
        if (!isUidTaken(uid)) {
            print.inf("%s: Found unused UID %u.", __func__, uid);
            return uid;
        }
    }
    print.err("%s: Failed to find free UID in range [%u:%u].", __func__, firstSftpUid, lastSftpUid);
    return {};
}

std::string shadowLine(const char* name, const std::string& hash)
{
    constexpr time_t secondsPerDay = 86400;
    const time_t day = time(nullptr) / secondsPerDay; // 0 would force a new password at the first login
    return aaFormat("%s:%s:%s:0:99999:7:0::0", name, hash.c_str(),
                    day > 0 ? std::to_string(day).c_str() : "");
}

std::string vsftpdOptions(const SAaNetFTPVsftpdOptions& options)
{
    const std::pair<const char*, u32> numbers[] = {{"ftp_data_port", options.ftpDataPort},
                                                   {"local_max_rate", options.localMaxRate},
                                                   {"trans_chunk_size", options.transChunkSize},
                                                   {"pasv_min_port", options.pasvMinPort},
                                                   {"pasv_max_port", options.pasvMaxPort}};
    std::string text = options.connectFromPort20 == 1 ? "connect_from_port_20=YES\n" : "";
    for (const auto& [key, value] : numbers)
        if (value != AANET_FTP_OPTION_UNSET)
            text += aaFormat("%s=%d\n", key, value);
    return text;
}

bool addFtpFiles(const Account& account)
{
    print.dbg("%s: Adding new FTP user", __func__);
    const bool writes = account.mayWrite && strcmp(account.directory, ramlDirectory) == 0;
    std::string text = aaFormat("#created by QOX\nwrite_enable=%s\n"
                                "cmds_allowed=ABOR,CDUP,CWD,EPRT,EPSV,LIST,MDTM,NLST,PASS,PASV,PORT,PWD,RETR,"
                                "QUIT,SIZE,%sTYPE,USER,SYST,FEAT\n"
                                "local_root=%s\n",
                                writes ? "YES" : "NO", writes ? "STOR," : "", account.directory);
    if (account.options)
        text += vsftpdOptions(*account.options);
    if (!aaNetCreateFile(vsftpdFolder, account.name, text, readableByAll))
        return print.fail(false, "%s: Unable to create user config file", __func__);
    return chrootList.add(account.name, account.name) ||
           print.fail(false, "%s: Failed to add <QOXMCU_40>%s</QOXMCU_40> to chroot list file!", __func__,
                      account.name);
}

// The account's folder. sshd shows it to the user as "/", and the user's home is "/upload" in it.
std::string sftpFolder(const char* name)
{
    return aaFormat("/data/%s", name);
}

bool createDirWithOwner(const std::string& path, const AaFileRights& rights)
{
    const char* const place = path.c_str();
    if (mkdir(place, rights.mode) != 0)
        return print.fail(false, "%s: Couldn't create directory \"%s\"! (errno = %d: %m)", __func__, place,
                          errno);
    if (chown(place, rights.user, rights.group) != 0)
        return print.fail(
            false, "%s: Couldn't set ownership of directory \"%s\" to uid = %u, gid = %u! (errno = %d: %m)",
            __func__, place, rights.user, rights.group, errno);
    return chmod(place, rights.mode) == 0 ||
           print.fail(false, "%s: Couldn't set mode of directory \"%s\" to mode = %o! (errno = %d: %m)",
                      __func__, place, rights.mode, errno);
}

// Removes the folder only if it has the group of SFTP accounts; otherwise, this service has not created it.
bool removeSftpFolders(const char* name)
{
    const std::string top = sftpFolder(name);
    struct stat info;
    if (lstat(top.c_str(), &info) != 0 || !S_ISDIR(info.st_mode) || info.st_gid != findGroup(sftpGroup))
        return true;
    std::error_code error;
    std::filesystem::remove_all(top, error);
    return !error;
}

void addSftpFolders(const char* name, uid_t uid, gid_t gid)
{
    const std::string top = sftpFolder(name);
    removeSftpFolders(name); // left by an interrupted removal
    if (createDirWithOwner(top, {0755, 0, gid}) && !createDirWithOwner(top + "/upload", {0775, uid, gid}))
        removeSftpFolders(name);
}

bool addUser(const Account& account)
{
    const char* const name = account.name;
    print.dbg("%s: user <QOXMCU_40>%s</QOXMCU_40>, working directory <QOXMCU_40>%s</QOXMCU_40>, "
              "writeAccess=%d, sftpuser=%d",
              __func__, name, account.directory, account.mayWrite, account.isSftp);
    if (!aaOpenFolder(account.directory))
        print.inf("%s: working directory \"%s\" for user <QOXMCU_40>%s</QOXMCU_40> does not exist yet",
                  __func__, account.directory, name);
    if (geteuid() != 0)
        return print.fail(false, "%s: Only User with uid=0 can create users", __func__);
    const std::string hash = aaNetEncryptPassword(account.password);
    if (hash.empty())
        return print.fail(false, "%s: Encrypt password returned NULL", __func__);
    const std::optional<gid_t> gid = groupOf(account);
    if (!gid)
        return print.fail(false, "%s: Failed to get group structure by group name. Cannot continue!",
                          __func__);
    print.dbg("%s: Found group %d", __func__, *gid);

    const AaAccountLock lock;
    if (!lock)
        return print.fail(false, "%s: Unable to lock file=%s. (errno = %d: %m)", __func__, shadowPath, errno);
    // The check is repeated, because the name may have been taken before this thread got the lock.
    if (aaNetFTPCheckAddUserParams(name, account.password, account.directory))
        return false;
    const std::optional<uid_t> uid = account.isSftp ? freeSftpUid() : ftpUid;
    if (!uid || (!account.isSftp && !addFtpFiles(account)))
        return false;
    if (!shadowFile.add(name, shadowLine(name, hash)))
        return print.fail(false,
                          "%s: Unable to add user=<QOXMCU_40>%s</QOXMCU_40> entry to temp shadow file.",
                          __func__, name);
    if (!passwdFile.add(name, aaFormat("%s:x:%u:%u:%s:%s:/sbin/nologin", name, *uid, *gid,
                                       account.isSftp ? sftpGecos : ftpGecos, account.directory)))
        return print.fail(false, "%s: Unable to add user entry to password file ", __func__);
    if (account.isSftp)
        addSftpFolders(name, *uid, *gid);
    return true;
}

bool deleteUser(const char* name, bool isSftp)
{
    print.dbg("%s: [ENTRY] removing user <QOXMCU_40>%s</QOXMCU_40> from the system", __func__, name);
    const AaAccountLock lock;
    if (!lock)
        return print.fail(false, "%s: unable to obtain exclusive lock for file \"%s\"!", __func__,
                          shadowPath);
    if (aaNetCheckDeleteUserParams(name))
        return false;
    const auto removeFrom = [name, function = __func__](const EtcFile& file) {
        return file.remove(name) ||
               print.fail(false,
                          "%s: failed to delete entry for user <QOXMCU_40>%s</QOXMCU_40> from %s file!",
                          function, name, file.title);
    };
    if (!removeFrom(passwdFile) || !removeFrom(shadowFile))
        return false;
    if (isSftp) {
        if (!removeSftpFolders(name))
            return print.fail(false,
                              "%s: failed to delete root directory for user <QOXMCU_40>%s</QOXMCU_40>!",
                              __func__, name);
    } else {
        if (!removeFrom(chrootList))
            return false;
        if (const std::string path = vsftpdFolder + std::string(name); unlink(path.c_str()) != 0)
            return print.fail(false, "%s: failed to remove file <QOXMCU_40>%s</QOXMCU_40>! (errno = %d, %s)",
                              __func__, path.c_str(), errno, strerror(errno));
    }
    print.dbg("%s: [EXIT] successfully removed user <QOXMCU_40>%s</QOXMCU_40> from the system.", __func__,
              name);
    return true;
}

} // namespace

u32 aaNetFtpCfgAddUserReqMsgHandle(Call<SAaNetFtpCfgAddUserReqMsg>& call)
{
    const auto& request = *call.getReqPayload();
    const Text name(request.username);
    const Text password(request.password);
    const Text directory(request.working_directory);
    if (aaNetFTPCheckAddUserParams(name.get(), password.get(), directory.get()))
        return EAaNetStatus_InvalidParameter;
    const Account account{name.get(),
                          password.get(),
                          directory.get(),
                          request.writeAccess == 1,
                          request.sftpuser == 1,
                          request.extendedOptions == 1 ? &request.options : nullptr};
    return addUser(account) ? EAaNetStatus_Ok : EAaNetStatus_Error;
}

u32 aaNetFtpCfgDeleteUserReqMsgHandle(Call<SAaNetFtpCfgDeleteUserReqMsg>& call)
{
    const Text name(call.getReqPayload()->username);
    if (aaNetCheckDeleteUserParams(name.get()))
        return EAaNetStatus_InvalidParameter;
    return deleteUser(name.get(), call.getReqPayload()->sftpuser == 1) ? EAaNetStatus_Ok : EAaNetStatus_Error;
}

} // namespace AaNet
