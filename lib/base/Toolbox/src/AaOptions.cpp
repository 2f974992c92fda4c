#include "AaOptions.h"

#include <algorithm>
#include <cstring>

AaOptions::AaOptions(i32 argc, char** argv, const char* list) : argc_(argc), argv_(argv), list_(list) {}

int AaOptions::next()
{
    argument = nullptr;
    if (rest_ == nullptr || *rest_ == '\0') {
        // index counts the words that are in their final place; operands met on the way lie behind them.
        int word = scan_;
        while (word < argc_ && (argv_[word][0] != '-' || argv_[word][1] == '\0'))
            ++word;
        if (word >= argc_)
            return -1;
        std::rotate(argv_ + index, argv_ + word, argv_ + word + 1);
        scan_ = word + 1;
        const char* text = argv_[index++];
        if (std::strcmp(text, "--") == 0) {
            scan_ = argc_;
            return -1;
        }
        rest_ = text + 1;
    }
    option = static_cast<unsigned char>(*rest_++);
    bool quiet = *list_ == ':';
    const char* place = option == ':' ? nullptr : std::strchr(list_ + quiet, option);
    if (place == nullptr)
        return '?';
    if (place[1] != ':')
        return option;
    if (*rest_ != '\0') {
        argument = rest_;
        rest_ = nullptr;
    } else if (place[2] != ':') {
        rest_ = nullptr;
        if (scan_ >= argc_)
            return quiet ? ':' : '?';
        std::rotate(argv_ + index, argv_ + scan_, argv_ + scan_ + 1);
        argument = argv_[index++];
        ++scan_;
    }
    return option;
}

const char* AaOptions::following() const
{
    return scan_ < argc_ && argv_[scan_][0] != '-' ? argv_[scan_] : nullptr;
}
