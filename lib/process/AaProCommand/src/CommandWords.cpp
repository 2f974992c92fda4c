#include "CommandWords.h"

static std::vector<std::string> split(const std::string& all, const char* blanks)
{
    std::vector<std::string> words;
    for (size_t at = all.find_first_not_of(blanks); at != std::string::npos;
         at = all.find_first_not_of(blanks, at)) {
        const char first = all[at];
        const bool quoted = first == '"' || first == '\'';
        const size_t begin = at + quoted;
        const size_t end =
            std::min(quoted ? all.find(first, begin) : all.find_first_of(blanks, begin), all.size());
        words.push_back(all.substr(begin, end - begin));
        at = std::min(end + 1, all.size());
    }
    return words;
}

std::vector<std::string> splitWords(const char* text)
{
    return split(text ? text : "", " ");
}

RawCommand parseRawCommand(const char* command)
{
    RawCommand result{split(command, " \t\n\v\f\r"), ""};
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
