#include "Exchange.h"
#include "AaConfigRad.h"
#include "AaFormat.h"

namespace sicftp {

Exchange::Exchange(const char* function, TAaSysComNid remoteNode, Kind kind, u32& timeout)
    : function_(function), kind_(kind), timeout_(shared(timeout))
{
    if (!asker_)
        print.err(
            "%s(): AaSysComUserRegister() failed to register for SIC messaging (cpidPtr=AASYSCOM_CP_INVALID)",
            function);
    else if (!AaSysComGetOwnNid())
        print.err("%s(): AaSysComGetOwnNid() reported SIC address reservation failure for local SIC address "
                  "(sicadPtr=AASYSCOM_ADDRESS_INVALID)",
                  function);
    else if (!remoteNode || !(server_ = AaSysComSicadGet(AAFILE_SICFTP_CPID, remoteNode)))
        print.err("%s(): AaSysComSicadGet() reported SIC address reservation failure for SICFTP server SIC "
                  "address (serverSicAddrPtr=AASYSCOM_ADDRESS_INVALID)",
                  function);
    else
        print.dbg("%s(): SIC-addresses created: own sicad=0x%08X, SICFTP server sicad=0x%08X", function,
                  asker_.address(), server_);
}

Result Exchange::send(AaMessage request)
{
    response_.reset();
    if (!asker_.send(std::move(request)))
        return print.fail(
            EAaFileSicFtpRet_MessageFailure,
            "%s(): AaSysComMsgCreate() cannot create SIC message AAFILE_SICFTP_%s_REQ_MSG (sendMsg=GLO_NULL)",
            function_, kind_.name);
    sentAt_ = aaNow();
    print.dbg("%s(): Waiting for AAFILE_SICFTP_%s_RESP_MSG message from SICFTP server", function_,
              kind_.name);
    return EAaFileSicFtpRet_OK;
}

bool Exchange::isFromServer(const AaMessage& message) const
{
    const TAaSysComNid node = AaSysComSicadGetNid(server_);
    const bool isAlias =
        node == AASYSCOM_NODE_LOCAL || node == AASYSCOM_NODE_MASTER || node == AaSysComGetLogicalNid();
    return isAlias ? AaSysComSicadGetCpid(message.sender()) == AAFILE_SICFTP_CPID
                   : message.sender() == server_;
}

Result Exchange::waitForRespMsg(size_t leastSize)
{
    const auto elapsed = [this] { return (aaNow() - sentAt_) / 1000; };
    for (u64 spent; (spent = elapsed()) <= timeout_;) {
        response_ = asker_.await({TAaSysComMsgId(kind_.id + 1)}, u32(timeout_ - spent));
        if (!response_)
            break;
        print.dbg("%s(): Received message: id=0x%04x, size=%hu, sender=0x%08X", function_, response_.id(),
                  u16(response_.size()), response_.sender());
        if (!isFromServer(response_))
            continue;
        if (response_.size() < leastSize)
            return print.fail(EAaFileSicFtpRet_MessageFailure,
                              "%s(): AAFILE_SICFTP_%s_RESP_MSG has only %u bytes!", function_, kind_.name,
                              response_.size());
        return EAaFileSicFtpRet_OK;
    }
    const int seconds = int(timeout_ / microsecondsPerSecond);
    if (int(elapsed() / microsecondsPerSecond) + 1 < seconds)
        return print.fail(EAaFileSicFtpRet_MessageFailure,
                          "%s(): AaSysComMsgReceiveSelective() failed before timeout of %d sec elapsed!",
                          __func__, seconds);
    return print.fail(EAaFileSicFtpRet_Timeout, "%s(): AaSysComMsgReceiveSelective() timed out after %d sec!",
                      __func__, seconds);
}

Result Exchange::judge(i32 retcode) const
{
    const bool isKnown = retcode <= 0 && retcode >= EAaFileSicFtpRet_InvalidParameter;
    const bool isPlainNo =
        kind_.id == AAFILE_SICFTP_EXISTS_REQ_MSG && retcode == EAaFileSicFtpRet_FileNotFound;
    if (retcode && !isPlainNo)
        print.err("%s(): %s", function_, resultText(retcode));
    return isKnown ? Result(retcode) : EAaFileSicFtpRet_UndefinedError;
}

void describe(const char* function, Kind kind, const NameResponse& response)
{
    print.dbg("%s(): AAFILE_SICFTP_%s_RESP_MSG: retcode=%s filename=%s", function, kind.name,
              resultName(response.retcode), response.name.text);
}

void describe(const char* function, Kind kind, const ValueResponse& response)
{
    if (kind.id == AAFILE_SICFTP_GET_SIZE_REQ_MSG)
        return print.dbg("%s(): AAFILE_SICFTP_GET_SIZE_RESP_MSG: retcode=%s path=%s itemSize=%u", function,
                         resultName(response.retcode), response.name.text, response.value);
    static constexpr const char* types[] = {"Undefined", "File", "Dir"};
    print.dbg("%s(): AAFILE_SICFTP_EXISTS_RESP_MSG: retcode=%s path=%s type=%s", function,
              resultName(response.retcode), response.name.text,
              types[response.value < std::size(types) ? response.value : 0]);
}

void describe(const char* function, Kind, const GetResponse& response)
{
    print.dbg("%s(): AAFILE_SICFTP_GET_RESP_MSG: retcode=%s filename=%s offset=%u last=%u length=%u",
              function, resultName(response.retcode), response.name.text, response.offset, response.last,
              response.length);
}

void describe(const char* function, Kind, const PutResponse& response)
{
    print.dbg("%s(): AAFILE_SICFTP_PUT_RESP_MSG: retcode=%s filename=%s offset=%u last=%u length=%u",
              function, resultName(response.retcode), response.name.text, response.offset, response.last,
              response.length);
}

void describe(const char* function, Kind kind, const ListResponse& response)
{
    print.dbg("%s(): AAFILE_SICFTP_%s_RESP_MSG: retcode=%s dir=%s entries_written=%u offset=%u entries=%u",
              function, kind.name, resultName(response.retcode), response.name.text, response.entriesWritten,
              response.offset, response.entries);
}

void describe(const char* function, Kind kind, const CopyResponse& response)
{
    print.dbg("%s(): AAFILE_SICFTP_%s_RESP_MSG: retcode=%s src=%s dest=%s", function, kind.name,
              resultName(response.retcode), response.name.text, response.destination.text);
}

Result leave(const char* function, Result result)
{
    if (AaConfigRadGetValue(print.featureId))
        AaFileSicFtpPrintCallstack(EAaSysLogSeverityLevel_Dbg, print.featureId, function);
    print.dbg("%s() [EXIT]: %s", function, result ? "FAILED" : "SUCCESS");
    return result;
}

Result finish(const char* function, Result result, const char* format, ...)
{
    if (result) {
        va_list arguments;
        va_start(arguments, format);
        const std::string failure = aaFormatV(format, arguments);
        va_end(arguments);
        print.err("%s(): %s (rc = %d)", function, failure.c_str(), result);
    }
    return leave(function, result);
}

Result checkPaths(const char* function, const char* what, const char* source, const char* destination)
{
    if (!isEmpty(source) && !isEmpty(destination))
        return EAaFileSicFtpRet_OK;
    return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): %s %s path is NULL or empty", function,
                      isEmpty(source) ? "source" : "destination", what);
}

} // namespace sicftp
