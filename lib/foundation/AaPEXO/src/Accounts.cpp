// Passwords, login, the SSH daemon and security.
#include "Status.h"
#include <crypt.h>
#include <cstdio>
#include <cstring>
#include <memory>
#include <pwd.h>
#include <shadow.h>
#include <string>
#include <unistd.h>

EAaPEXORet AaPEXO_sshd_SetParam(u32 parameter, const char* value, u32 flag)
{
    static const char* const names[] = {"ClientAliveInterval", "ClientAliveCountMax", "MACs",
                                        "KexAlgorithms"};
    return converted(
        pexo_sshd_set_parameter(parameter < std::size(names) ? names[parameter] : "Error", value, flag == 1));
}

EAaPEXORet AaPEXOSshdRestart()
{
    return converted(pexo_sshd_restart());
}
EAaPEXORet AaPEXO_sshd_configReload()
{
    return converted(pexo_sshd_config_reload());
}
EAaPEXORet AaPEXOSshdSetDelayForLoginFail(u32 seconds)
{
    return converted(pexo_auth_set_login_faildelay(seconds * 1000000));
}
EAaPEXORet AaPEXOSshdSetBannerText(const char* text)
{
    return converted(pexo_sshd_set_banner(text, 0));
}

EAaPEXORet AaPEXO_sshd_resetUserKeys(const char* user)
{
    return user ? converted(pexo_auth_reset_user_ssh_keys(user)) : EAaPEXORet_InvalidArgument;
}

u32 AaPEXO_password_checkIfUserExists(const char* user)
{
    char buffer[4096];
    passwd account, *found = nullptr;
    return user && getpwnam_r(user, &account, buffer, sizeof buffer, &found) == 0 && found;
}

u32 AaPEXO_password_checkIfPermissionsSet()
{
    return geteuid() == 0;
}

EAaPEXORet AaPEXO_password_validateNewPassword(const char* user, ...)
{
    return AaPEXO_password_checkIfUserExists(user) ? EAaPEXORet_Ok : EAaPEXORet_UserUnknown;
}

// Takes the same time wherever the texts differ. Otherwise, a password could be guessed letter by letter.
static bool sameText(const std::string& a, const char* b)
{
    size_t length = std::strlen(b);
    u32 difference = a.size() != length;
    for (size_t i = 0; i < a.size() && i < length; ++i)
        difference |= u8(a[i]) ^ u8(b[i]);
    return difference == 0;
}

EAaPEXORet AaPEXO_password_checkForPasswordMatch(const char* user, const char* password)
{
    char buffer[4096];
    spwd entry, *found = nullptr;
    if (!user || !password || getspnam_r(user, &entry, buffer, sizeof buffer, &found) != 0 || !found)
        return EAaPEXORet_Failure;
    std::string stored = found->sp_pwdp[0] == '!' ? found->sp_pwdp + 1 : found->sp_pwdp;
    explicit_bzero(buffer, sizeof buffer);
    auto data = std::make_unique<crypt_data>();
    const char* hash = crypt_r(password, stored.c_str(), data.get());
    EAaPEXORet result = !hash || *hash == '*' || stored.empty() ? EAaPEXORet_Failure
                        : sameText(stored, hash)                ? EAaPEXORet_Ok
                                                                : EAaPEXORet_PasswordRefused;
    explicit_bzero(data.get(), sizeof *data);
    return result;
}

EAaPEXORet AaPEXO_password_change(const char* user, const char* oldPassword, const char* newPassword,
                                  u32 messageSize, char* message)
{
    if (EAaPEXORet result = AaPEXO_password_validateNewPassword(user))
        return result;
    if (!AaPEXO_password_checkIfPermissionsSet())
        return EAaPEXORet_Failure;
    if (oldPassword && *oldPassword)
        if (EAaPEXORet result = AaPEXO_password_checkForPasswordMatch(user, oldPassword))
            return result;
    char reason[1024] = "";
    EAaPEXORet result = converted(pexo_auth_set_user_password(user, newPassword, reason, sizeof reason, 0));
    reason[sizeof reason - 1] = 0;
    if (result != EAaPEXORet_PasswordRefused || !*reason)
        return result;
    if (messageSize == 0)
        return EAaPEXORet_PasswordRefusedWithMessage;
    if (!message)
        return EAaPEXORet_Failure;
    std::snprintf(message, messageSize, "%s", reason);
    return EAaPEXORet_PasswordRefusedWithMessage;
}

EAaPEXORet AaPEXO_password_changeHistoryLen(u32 length)
{
    return converted(pexo_auth_set_password_history_len(length));
}

EAaPEXORet AaPEXO_password_reset(const char* user)
{
    return user ? converted(pexo_auth_reset_user_password(user)) : EAaPEXORet_InvalidArgument;
}

EAaPEXORet AaPEXO_password_checkDefaultPassword(const char* user, u32* isDefault)
{
    if (!user || !isDefault)
        return EAaPEXORet_InvalidArgument;
    i32 changed = 0;
    EAaPEXORet result = converted(pexo_auth_check_default_password(user, &changed));
    if (result == EAaPEXORet_Ok)
        *isDefault = changed == 0;
    return result;
}

EAaPEXORet AaPEXO_auth_setRestrictedRootAccessState(u32 state)
{
    return converted(pexo_auth_set_restricted_root_access_state(state == 1));
}

// Asks the device library a yes/no question.
static EAaPEXORet answer(i32 (*ask)(i32*), u32* out)
{
    if (!out)
        return EAaPEXORet_InvalidArgument;
    i32 value = 0;
    EAaPEXORet result = converted(ask(&value));
    if (result == EAaPEXORet_Ok)
        *out = value > 0;
    return result;
}

EAaPEXORet AaPEXO_auth_getRestrictedRootAccessState(u32* state)
{
    return answer(pexo_auth_get_restricted_root_access_state, state);
}

EAaPEXORet AaPEXO_security_getStatus(u32* secure)
{
    return answer(pexo_security_is_secure_env, secure);
}

EAaPEXORet AaPEXO_security_isCryptoAgentAvailable(u32* available)
{
    if (!available)
        return EAaPEXORet_InvalidArgument;
    *available = 0;
    i32 value = 0;
    EAaPEXORet result = converted(pexo_security_has_cryptoagent(&value));
    if (result == EAaPEXORet_Ok)
        *available = u32(value);
    return result;
}

EAaPEXORet AaPEXO_security_setShellTimeout(u32 timeout)
{
    return converted(pexo_security_set_shell_timeout(timeout));
}
