// Tells a client of a print that holds its text, and is quiet for a while afterwards.
#pragma once
#include "Device.h"
#include <optional>

namespace aaSysLog::devices {

// "abc" as "\"a b c\"": what the service prints about a text must not be found by the search for it.
std::string convertStringToNotFindableForm(std::string_view text);

class StringSearch final : public Device {
public:
    StringSearch(std::string substring, u32 filteringSeconds, u32 ownAddress, u32 clientAddress,
                 u32 requestId);

    EVariant getVariant() const override { return EVariant_StringSearch; }
    EWriteResult write(const char* data, u32 length) override;

private:
    bool isQuiet();
    bool isNew(const std::string& line) const;

    std::string substring_;
    u32 filteringSeconds_, ownAddress_, clientAddress_, requestId_;
    u64 createdUs_;              // of the calendar
    std::optional<u64> foundAt_; // aaNow
};

} // namespace aaSysLog::devices
