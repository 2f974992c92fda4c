// The handlers of the service's requests. The request has its full size, and the response is zeroed. A
// handler returns the status of the response.
#pragma once
#include "MessageHandler.h"

namespace AaNet {

template <class Req, class Resp = SAaNetStatusRespMsg>
using Call = const ServerMessageHandler<Req, Resp>;

// A copy of a text field in a request, so that the sender can't change it. It always ends with a NUL, even if
// the field is full.
template <size_t size>
class Text {
public:
    explicit Text(const char (&field)[size]) { std::memcpy(text_, field, size); }
    ~Text() { explicit_bzero(text_, size); }
    const char* get() const { return text_; }

private:
    char text_[size + 1] = {};
};

u32 aaNetFtpCfgAddUserReqMsgHandle(Call<SAaNetFtpCfgAddUserReqMsg>& call);
u32 aaNetFtpCfgDeleteUserReqMsgHandle(Call<SAaNetFtpCfgDeleteUserReqMsg>& call);

u32 aaNetUserChangePasswdReqMsgHandle(
    Call<SAaNetUserChangePasswdReqMsg, SAaNetUserChangePasswdRespMsg>& call);
u32 aaNetUserChangePasswdHistoryReqMsgHandle(Call<u32>& call);
u32 aaNetUserCheckDefaultPasswordReqMsgHandle(
    Call<SAaNetCheckDefaultPasswordReqMsg, SAaNetCheckDefaultPasswordRespMsg>& call);
u32 aaNetUserGetPasswordHashReqMsgHandle(
    Call<SAaNetUserGetPasswordHashReqMsg, SAaNetUserGetPasswordHashRespMsg>& call);

u32 aaNetUserStoreSshKeysReqMsgHandle(Call<SAaNetUserStoreSshKeysReqMsg>& call);
u32 aaNetChangeSshClientAliveTimerReqMsgHandle(Call<u32>& call);
u32 aaNetChangeSshSessionDelayTimerReqMsgHandle(Call<u32>& call);
u32 aaNetSshSetBannerReqMsgHandle(Call<SAaNetSshSetBannerReqMsg>& call);
u32 aaNetChangeRestrictedRootStateReqMsgHandle(Call<u32>& call);
u32 aaNetShellSetTimeoutReqMsgHandle(Call<SAaNetSetShellTimeoutReqMsg, SAaNetSetShellTimeoutRespMsg>& call);

void aaNetSshdConfigHardening(); // starts an EU that disables unwanted algorithms of sshd

} // namespace AaNet
