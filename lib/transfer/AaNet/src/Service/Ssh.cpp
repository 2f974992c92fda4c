// The users' ssh keys, and the settings of logins, which the board applies.
#include "AaAccountFiles.h"
#include "AaFormat.h"
#include "Handlers.h"
#include "SshdParameter.h"

namespace AaNet {
namespace {

std::string keysPath(const User& user)
{
    return aaFormat("%s/%s/%s", user.home.c_str(), aaKeysFolder, aaKeysFile);
}

EAaNetStatus removeSshKeys(const User& user)
{
    const std::string path = keysPath(user);
    if (aaRemoveKeys(user.home.c_str())) {
        print.dbg("%s: Successfully removed <QOXMCU_40>%s</QOXMCU_40>", __func__, path.c_str());
    } else if (errno == ENOENT) {
        print.inf("%s: File <QOXMCU_40>%s</QOXMCU_40> does not exist, no need to remove.", __func__,
                  path.c_str());
    } else {
        return print.fail(EAaNetStatus_Error,
                          "%s: Failed to remove <QOXMCU_40>%s</QOXMCU_40>! (errno = %d: %s)", __func__,
                          path.c_str(), errno, strerror(errno));
    }
    return EAaNetStatus_Ok;
}

EAaNetStatus storeSshKeys(const char* name, const User& user, std::string_view keys)
{
    const std::string path = keysPath(user);
    const AaDescriptor folder = aaOpenKeysFolder(user.home.c_str(), true);
    if (!folder)
        print.err("%s: Failed to open directory <QOXMCU_40>%s/%s/</QOXMCU_40>! (errno = %d: %s)", __func__,
                  user.home.c_str(), aaKeysFolder, errno, strerror(errno));
    switch (folder ? aaReplaceKeys(folder, keys, user.uid, user.gid) : AaReplaceFault::Create) {
    case AaReplaceFault::None:
        return EAaNetStatus_Ok;
    case AaReplaceFault::Create:
        print.err("%s: Failed to open keys file for user <QOXMCU_40>%s</QOXMCU_40>", __func__, name);
        break;
    case AaReplaceFault::Mode:
        print.err(
            "%s: chmod() failed to change permissions of <QOXMCU_40>%s</QOXMCU_40> to 0600, (errno=%d, %s)",
            __func__, path.c_str(), errno, strerror(errno));
        break;
    case AaReplaceFault::Owner:
        print.err(
            "%s: chown() failed to set ownership of <QOXMCU_40>%s</QOXMCU_40> to %u:%u, (errno = %d: %s)",
            __func__, path.c_str(), user.uid, user.gid, errno, strerror(errno));
        break;
    default:
        print.err("%s: Error occured while writing to keys file for user <QOXMCU_40>%s</QOXMCU_40>", __func__,
                  name);
    }
    return EAaNetStatus_Error;
}

bool setClientAlive(const char* function, SshdParameter parameter, u32 value)
{
    const bool isCount = parameter == clientAliveCountMax;
    const std::string text = std::to_string(value);
    print.inf("%s: Setting %s to \"%s\"", function, isCount ? "ClientAliveCountMax" : "ClientAliveInterval",
              text.c_str());
    const EAaPEXORet result = AaPEXO_sshd_SetParam(parameter, text.c_str(), forGood);
    if (result)
        print.err("%s: AaPEXO_sshd_SetParam() failed for %s=\"%s\", retVal=%d", function,
                  isCount ? "aliveCountMax" : "aliveInterval", text.c_str(), result);
    return !result;
}

} // namespace

u32 aaNetUserStoreSshKeysReqMsgHandle(Call<SAaNetUserStoreSshKeysReqMsg>& call)
{
    const Text name(call.getReqPayload()->username);
    const std::optional<User> user = findUser(name.get());
    if (!user)
        return print.fail(
            EAaNetStatus_InvalidUser,
            "%s: Failed to get passwd entry of user <QOXMCU_40>%s</QOXMCU_40>! (errno = %d: %m)", __func__,
            name.get(), errno);
    switch (call.getReqPayload()->numberOfKeys) {
    case AANET_SSH_KEYS_REMOVE:
        return removeSshKeys(*user);
    case AANET_SSH_KEYS_RESET:
        return aaNetIsUserAuthTokenChangeSupported(name.get())
                   ? aaNetTranslatePEXO(AaPEXO_sshd_resetUserKeys(name.get()))
                   : EAaNetStatus_InvalidUser;
    }
    const auto keys = call.request().bytes().subspan(offsetof(SAaNetUserStoreSshKeysReqMsg, keys));
    return storeSshKeys(name.get(), *user,
                        {reinterpret_cast<const char*>(keys.data()), aaTextLength(keys.data(), keys.size())});
}

u32 aaNetChangeSshClientAliveTimerReqMsgHandle(Call<u32>& call)
{
    constexpr u32 probes = 3, secondsPerMinuteAndProbe = 60 / probes;
    const u32 minutes = *call.getReqPayload();
    if (minutes > INT32_MAX / secondsPerMinuteAndProbe) { // with this value, sshd would not start again
        return print.fail(EAaNetStatus_Error, "%s: clientAliveTime=%u is too long", __func__, minutes);
    }
    if (!setClientAlive(__func__, clientAliveCountMax, probes) ||
        !setClientAlive(__func__, clientAliveInterval, minutes * secondsPerMinuteAndProbe))
        return EAaNetStatus_Error;
    print.inf("%s: Reloading sshd config file", __func__);
    if (const EAaPEXORet result = AaPEXO_sshd_configReload())
        return print.fail(
            EAaNetStatus_Error,
            "%s: AaPEXO_sshd_configReload() failed, could not reload sshd configuration file, retVal=%d",
            __func__, result);
    print.inf("%s: sshd config file was reloaded", __func__);
    return EAaNetStatus_Ok;
}

u32 aaNetChangeSshSessionDelayTimerReqMsgHandle(Call<u32>& call)
{
    constexpr u32 longest = UINT32_MAX / 1'000'000; // the board counts microseconds in 32 bits
    const u32 seconds = *call.getReqPayload();
    const EAaPEXORet result =
        seconds > longest ? EAaPEXORet_OutOfRange : AaPEXOSshdSetDelayForLoginFail(seconds);
    if (result)
        print.err("%s: AaPEXOSshdSetDelayForLoginFail() failed for delayTime=%d, retVal=%d", __func__,
                  seconds, result);
    return result ? EAaNetStatus_Error : EAaNetStatus_Ok;
}

u32 aaNetSshSetBannerReqMsgHandle(Call<SAaNetSshSetBannerReqMsg>& call)
{
    const auto& field = call.getReqPayload()->text;
    const std::string text = std::string(field, aaTextLength(field, sizeof field - 1)) + "\n";
    if (const EAaPEXORet result = AaPEXOSshdSetBannerText(text.c_str()))
        return print.fail(EAaNetStatus_InvalidParameter, "%s: AaPEXOSshdSetBannerText() failed, aaPEXORet=%d",
                          __func__, result);
    print.dbg("%s: AaPEXOSshdSetBannerText() succeeded", __func__);
    return EAaNetStatus_Ok;
}

u32 aaNetChangeRestrictedRootStateReqMsgHandle(Call<u32>& call)
{
    const u32 requested = *call.getReqPayload();
    print.dbg("%s: Changing Restricted Root Access state to %d", __func__, requested);
    const bool rootMayLogIn = requested != EAaNetRestrictedRoot_Enable;
    const EAaNetRet result =
        aaNetTranslateStatus(aaNetTranslatePEXO(AaPEXO_auth_setRestrictedRootAccessState(rootMayLogIn)));
    print.dbg("%s: %s set Restricted Root Access state (status = %d)", __func__,
              result ? "FAILED to" : "Successfully", result);
    return result;
}

u32 aaNetShellSetTimeoutReqMsgHandle(Call<SAaNetSetShellTimeoutReqMsg, SAaNetSetShellTimeoutRespMsg>& call)
{
    const u32 seconds = call.getReqPayload()->timeout;
    const EAaPEXORet result = AaPEXO_security_setShellTimeout(seconds);
    if (result)
        print.err("%s: Failed to set shell timeout to %u seconds! (pexoStatus = %d)", __func__, seconds,
                  result);
    else
        print.inf("%s: Shell idle timeout successfully set to %u seconds", __func__, seconds);
    return aaNetTranslateStatus(aaNetTranslatePEXO(result));
}

} // namespace AaNet
