// What the tests' applications share. A script drives most of them (Dialogue in support/courier.py): one
// order a line, one answer a line.
#pragma once
#include "AaSysCom.h"
#include "QoxApplication.h"
#include <cstdlib>
#include <iostream>
#include <sstream>
#include <string>
#include <vector>

// Says that the application is up, then answers each line of the input. answer(line) prints the answer
// without its end.
template <class Greeting, class Answer>
void converse(const Greeting& greeting, Answer answer)
{
    std::cout << greeting << std::endl;
    for (std::string line; std::getline(std::cin, line); std::cout << std::endl)
        answer(line);
}

// Divides a line at its tabs.
inline std::vector<std::string> wordsOf(const std::string& line)
{
    std::vector<std::string> words;
    std::istringstream fields(line + '\t');
    for (std::string word; std::getline(fields, word, '\t');)
        words.push_back(word);
    return words;
}

// An address of the calling thread, as long as this object exists.
struct Address {
    u16 cpid = 0;
    u32 created = 0;

    Address() { AaSysComComunicationInit(&cpid, &created); }
    ~Address() { AaSysComComunicationUnInit(&cpid, &created); }
    operator u32() const { return AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL); }
};

// Returns a new address of the calling thread, which keeps it.
inline u32 newAddress()
{
    u16 cpid = 0;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    return AaSysComSicadGet(cpid, AaSysComGetOwnNid());
}

inline u32 number(const char* text)
{
    return u32(strtoul(text, nullptr, 0));
}

inline std::string fromHex(const std::string& hex)
{
    std::string bytes;
    for (size_t i = 0; i + 1 < hex.size(); i += 2)
        bytes += char(std::stoul(hex.substr(i, 2), nullptr, 16));
    return bytes;
}

inline void printHex(const void* bytes, size_t size)
{
    for (size_t i = 0; i < size; ++i)
        printf("%02x", static_cast<const u8*>(bytes)[i]);
}

inline void sendHex(u32 receiver, u32 id, const std::string& hex, u32 sender, u32 apf = 0)
{
    const std::string payload = fromHex(hex);
    void* message = AaSysComMsgCreate(u16(id), u32(payload.size()), receiver);
    payload.copy(static_cast<char*>(AaSysComMsgGetPayload(message)), payload.size());
    AaSysComMsgSetApf(message, apf);
    AaSysComMsgSendS(&message, sender);
}

inline void printPayload(void* message)
{
    printHex(AaSysComMsgGetPayload(message), AaSysComMsgGetPayloadSize(message));
}
