/*
 * Walks the command line and moves each option word, with its argument, in front of the operands
 * skipped so far, so that the operands end up together from index on. The constructor for argc and
 * argv first parses a copy of the pointers. If this trial meets help or an error, next() returns
 * just that result once, and then -1.
 */
#include "AaOptions.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

AaOptions::AaOptions(std::span<char*> words, const char* list)
    : argc_(i32(words.size())), argv_(words.data()), list_(list)
{
}

AaOptions::AaOptions(i32 argc, char** argv, const char* list) : AaOptions({argv, size_t(argc)}, list)
{
    std::vector<char*> copy(argv, argv + argc);
    AaOptions trial(copy, list);
    for (int found; (found = trial.parse()) != -1;)
        if (found == 'h' || found == '?' || found == ':') {
            only_ = found;
            option = trial.option;
            return;
        }
}

int AaOptions::next()
{
    return only_ ? std::exchange(only_, -1) : parse();
}

int AaOptions::parse()
{
    argument = nullptr;
    if (rest_ == nullptr || *rest_ == '\0') {
        // index counts the words that are in their final place; operands skipped so far follow them.
        int word = scan_;
        while (word < argc_ && (argv_[word][0] != '-' || argv_[word][1] == '\0'))
            ++word;
        if (word >= argc_)
            return -1;
        // With index 1 and the words "p a -x b", word is 2 and the result is "p -x a b".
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
    const char* place = option == ':' || option == '=' ? nullptr : std::strchr(list_ + quiet, option);
    if (place == nullptr)
        return option == 'h' ? option : '?';
    const bool takesRest = place[1] == '=';
    if (place[1] != ':' && !takesRest)
        return option;
    // The rest of the word is the argument, as 5 in -x5. For "::" in the list nothing else counts,
    // so a bare -x leaves argument null.
    if (*rest_ != '\0') {
        argument = rest_;
        rest_ = nullptr;
    } else if (takesRest || place[2] != ':') {
        rest_ = nullptr;
        if (scan_ >= argc_)
            return quiet ? ':' : '?';
        std::rotate(argv_ + index, argv_ + scan_, argv_ + scan_ + 1);
        argument = argv_[index++];
        ++scan_;
    }
    // All words after this argument become operands, even those that begin with '-'.
    if (takesRest)
        scan_ = argc_;
    return option;
}

const char* AaOptions::following() const
{
    return scan_ < argc_ && argv_[scan_][0] != '-' ? argv_[scan_] : nullptr;
}
