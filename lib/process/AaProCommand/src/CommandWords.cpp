#include "CommandWords.h"

std::vector<std::string> splitWords(const char* text)
{
    std::vector<std::string> words;
    const std::string all = text ? text : "";
    for (size_t at = all.find_first_not_of(' '); at != std::string::npos;
         at = all.find_first_not_of(' ', at)) {
        const char first = all[at];
        const bool quoted = first == '"' || first == '\'';
        const size_t begin = at + quoted;
        const size_t end = std::min(all.find(quoted ? first : ' ', begin), all.size());
        words.push_back(all.substr(begin, end - begin));
        at = std::min(end + 1, all.size());
    }
    return words;
}

RawCommand parseRawCommand(const char* command)
{
    static constexpr char space[] = " \t\n\v\f\r";
    RawCommand result;
    const std::string all = command;
    for (size_t at = all.find_first_not_of(space); at != std::string::npos;) {
        const size_t end = std::min(all.find_first_of(space, at), all.size());
        result.environment.push_back(all.substr(at, end - at));
        at = all.find_first_not_of(space, end);
    }
    if (!result.environment.empty()) {
        result.program = result.environment.back();
        result.environment.pop_back();
    }
    return result;
}

std::string commandName(const char* command)
{
    static constexpr char separators[] = " \t/";
    const std::string all = command;
    const size_t end = all.find_last_not_of(separators);
    if (end == std::string::npos)
        return "";
    const size_t before = all.find_last_of(separators, end);
    return all.substr(before + 1, end - before); // npos + 1 is 0
}
