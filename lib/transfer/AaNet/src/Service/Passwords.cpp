// The passwords of the built-in accounts. The board has their rules and files.
#include "Handlers.h"
#include <shadow.h>

namespace AaNet {

u32 aaNetUserChangePasswdReqMsgHandle(Call<SAaNetUserChangePasswdReqMsg, SAaNetUserChangePasswdRespMsg>& call)
{
    const auto& request = *call.getReqPayload();
    const Text name(request.username);
    print.dbg("%s: Requested password modification type = %d", __func__, request.type);
    if (!aaNetIsUserAuthTokenChangeSupported(name.get()))
        return EAaNetStatus_InvalidUser;
    if (request.type == EAaNetPasswdType_Reset) {
        print.dbg("%s: Resetting password of user <QOXMCU_40>%s</QOXMCU_40>", __func__, name.get());
        return aaNetTranslatePEXO(AaPEXO_password_reset(name.get()));
    }
    print.dbg("%s: Changing password of user <QOXMCU_40>%s</QOXMCU_40>", __func__, name.get());
    auto& explanation = call.getRespPayload()->verbose_error;
    const bool isVerbose = request.verbose == 1;
    const EAaPEXORet result =
        AaPEXO_password_change(name.get(), Text(request.oldPassword).get(), Text(request.newPassword).get(),
                               isVerbose ? sizeof explanation : 0, isVerbose ? explanation : nullptr);
    if (isVerbose)
        print.dbg("%s: verbose_error=%s", __func__, explanation);
    if (result)
        print.err("%s: AaPEXO_password_change() failed for username=<QOXMCU_40>%s</QOXMCU_40>, PEXORetVal=%d",
                  __func__, name.get(), result);
    return aaNetTranslatePEXO(result);
}

u32 aaNetUserChangePasswdHistoryReqMsgHandle(Call<u32>& call)
{
    const EAaPEXORet result =
        AaPEXO_password_changeHistoryLen(std::min<u32>(*call.getReqPayload(), UINT16_MAX));
    if (result == EAaPEXORet_NotSupported)
        print.err("%s: This functionality is not working on this target.", __func__);
    return result ? EAaNetStatus_Error : EAaNetStatus_Ok;
}

u32 aaNetUserCheckDefaultPasswordReqMsgHandle(
    Call<SAaNetCheckDefaultPasswordReqMsg, SAaNetCheckDefaultPasswordRespMsg>& call)
{
    const Text name(call.getReqPayload()->username);
    const EAaPEXORet result =
        AaPEXO_password_checkDefaultPassword(name.get(), &call.getRespPayload()->isPasswordDefault);
    if (result)
        print.err("%s: AaPEXO_password_checkDefaultPassword() failed for username \"%s\", pexoStatus=%d",
                  __func__, name.get(), result);
    return aaNetTranslateStatus(aaNetTranslatePEXO(result));
}

u32 aaNetUserGetPasswordHashReqMsgHandle(
    Call<SAaNetUserGetPasswordHashReqMsg, SAaNetUserGetPasswordHashRespMsg>& call)
{
    if (strcmp(Text(call.getReqPayload()->username).get(), serviceUser) != 0)
        return EAaNetRet_InvalidUser;
    char texts[4096];
    spwd entry, *found = nullptr;
    errno = getspnam_r(serviceUser, &entry, texts, sizeof texts, &found);
    EAaNetRet result = EAaNetRet_Error;
    if (!found) {
        print.err("%s: Failed to get password hash of <QOXMCU_40>\"%s\"</QOXMCU_40>! (errno = %d: %m)",
                  __func__, serviceUser, errno);
    } else if (const size_t length = strlen(entry.sp_pwdp); length >= AANET_PASSWORD_HASH_SIZE) {
        print.err("%s: Password hash of <QOXMCU_40>\"%s\"</QOXMCU_40> is truncated! (%d bytes needed)",
                  __func__, serviceUser, int(length));
    } else {
        aaCopyText(call.getRespPayload()->hash, entry.sp_pwdp);
        result = EAaNetRet_Ok;
    }
    explicit_bzero(texts, sizeof texts);
    return result;
}

} // namespace AaNet
