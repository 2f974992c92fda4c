#include "Crypto.h"
#include <openssl/evp.h>
#include <openssl/sha.h>

namespace {

constexpr char unreadable[] = "reading hw specific hash container or master hash container failed";
constexpr char unlisted[] = "could not find file in hw specific hash container or in master hash container";
constexpr char unknownUnit[] =
    "could not find hwunit in hw specific hash container or in master hash container";
constexpr char digits[] = "0123456789abcdef";
constexpr size_t hashLength = 2 * SHA256_DIGEST_LENGTH;

String_t hashOf(const String_t& path)
{
    const auto file = openFile(path, "rbe", "could not open file");
    const auto context = owned(EVP_MD_CTX_new(), EVP_MD_CTX_free, "no memory");
    bool good = EVP_DigestInit_ex(context.get(), EVP_sha256(), nullptr) == 1;
    std::vector<char> block(65536);
    while (const size_t count = fread(block.data(), 1, block.size(), file.get()))
        good = good && EVP_DigestUpdate(context.get(), block.data(), count) == 1;
    unsigned char hash[SHA256_DIGEST_LENGTH];
    if (!good || ferror(file.get()) || EVP_DigestFinal_ex(context.get(), hash, nullptr) != 1)
        throw Except("could not read file: " + path);
    String_t text;
    for (const unsigned char byte : hash)
        text += {digits[byte / 16], digits[byte % 16]};
    return text;
}

} // namespace

namespace KIV {

HashContainer::HashContainer(const String_t& path)
{
    const auto file = openFile(path, "re", unreadable);
    Hashes* section = &master_;
    for (String_t line; readLine(file.get(), line);) {
        if (line == "[]")
            section = &master_;
        else if (line.starts_with('[') && line.ends_with(']'))
            section = &units_[line.substr(1, line.size() - 2)];
        else if (line.find_first_not_of(digits) == hashLength && line[hashLength] == ' ')
            (*section)[line.substr(hashLength + 1)] = line.substr(0, hashLength);
        else if (!line.empty())
            throw Except(unreadable + (": " + path));
    }
    if (ferror(file.get()))
        throw Except(unreadable + (": " + path));
}

bool HashContainer::Verify(const String_t& path, size_t volumeOffset) const
{
    const String_t inside = path.substr(std::min(path.find_first_not_of('/', volumeOffset), path.size()));
    if (const auto entry = master_.find(inside); entry != master_.end())
        return hashOf(path) == entry->second;
    String_t hash;
    for (const auto& [unit, hashes] : units_)
        if (const auto entry = hashes.find(inside); entry != hashes.end()) {
            if (hash.empty())
                hash = hashOf(path);
            if (hash == entry->second)
                return true;
        }
    if (hash.empty())
        throw Except(unlisted);
    return false;
}

bool HashContainer::Verify(const String_t& hwUnit, const String_t& path, const String_t& pathInside) const
{
    const auto unit = units_.find(hwUnit);
    if (unit == units_.end())
        throw Except(unknownUnit);
    for (const Hashes* hashes : {&unit->second, &master_})
        if (const auto entry = hashes->find(pathInside); entry != hashes->end())
            return hashOf(path) == entry->second;
    throw Except(unlisted);
}

} // namespace KIV
