// Common to the calls and the service: results, and the rules for names and accounts.
#pragma once
#include "AaResultPrint.h"
#include "AaNetMsg.h"
#include "AaPEXO.h"
#include <optional>
#include <string>
#include <sys/types.h>

namespace AaNet {

inline constexpr AaResultPrint print{{aaRadKey("AaNet")}};

inline constexpr char maintenanceUser[] = "rcfo0gca", serviceUser[] = "serviceuser",
                      anonymousUser[] = "anonymous";
inline constexpr char ftpGecos[] = "tmp FTP user,,,", sftpGecos[] = "tmp SFTP user,,,";
inline constexpr char ramlDirectory[] = "/raml";
inline constexpr int longestPassword = AANET_PASSWORD_SIZE - 1;

EAaNetRet aaNetTranslateStatus(u32 status);
EAaNetStatus aaNetTranslatePEXO(EAaPEXORet result);

struct User {
    uid_t uid;
    gid_t gid;
    std::string gecos, home;
};
// Return nothing if there is no such entry. errno is then 0, or the error of the lookup.
std::optional<User> findUser(const char* name);
std::optional<gid_t> findGroup(const char* name);
bool isUidTaken(uid_t uid);

// Each check prints the reason for a refusal.
EAaNetStatus aaNetCheckUsername(const char* username);
bool userExists(const char* function, const char* username);
EAaNetStatus aaNetFTPCheckAddUserParams(const char* username, const char* password, const char* directory);
EAaNetStatus aaNetCheckDeleteUserParams(const char* username);

bool aaNetIsUserAuthTokenChangeSupported(std::string_view username); // true for built-in accounts

} // namespace AaNet
