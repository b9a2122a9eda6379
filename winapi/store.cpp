#include "store.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <system_error>

namespace winapi {
namespace {

constexpr char kPut = '+';
constexpr char kRemove = '-';

std::string Record(char kind, std::string_view key, std::string_view value) {
    const auto keySize = static_cast<std::uint32_t>(key.size());
    const auto valueSize = static_cast<std::uint32_t>(value.size());
    std::string record(9, kind);
    std::memcpy(record.data() + 1, &keySize, 4);
    std::memcpy(record.data() + 5, &valueSize, 4);
    record.append(key).append(value);
    return record;
}

}  // namespace

Store::Store(const std::filesystem::path& file) {
    if (file.empty()) return;
    Read(file);

    const auto fresh = std::filesystem::path(file).concat(".new");
    fd_ = open(fresh.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_APPEND | O_CLOEXEC, 0600);
    if (fd_ < 0) throw std::system_error(errno, std::generic_category(), fresh.string());
    for (const auto& [key, value] : entries_) Append(kPut, key, value);
    std::filesystem::rename(fresh, file);
}

Store::~Store() {
    if (fd_ >= 0) close(fd_);
}

void Store::Read(const std::filesystem::path& file) {
    std::ifstream in(file, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(in), {}};
    // A record cut off by a kill ends the reading.
    for (std::size_t at = 0; bytes.size() - at >= 9;) {
        std::uint32_t keySize, valueSize;
        std::memcpy(&keySize, bytes.data() + at + 1, 4);
        std::memcpy(&valueSize, bytes.data() + at + 5, 4);
        if (bytes.size() - at - 9 < std::uint64_t{keySize} + valueSize) break;
        std::string key = bytes.substr(at + 9, keySize);
        if (bytes[at] == kPut) {
            entries_[std::move(key)] = bytes.substr(at + 9 + keySize, valueSize);
        } else {
            entries_.erase(key);
        }
        at += 9 + std::size_t{keySize} + valueSize;
    }
}

void Store::Append(char kind, std::string_view key, std::string_view value) {
    const std::string record = Record(kind, key, value);
    if (write(fd_, record.data(), record.size()) != static_cast<ssize_t>(record.size()))
        throw std::system_error(errno, std::generic_category(), "machine.state");
}

void Store::Put(std::string_view key, std::string_view value) {
    if (fd_ < 0) return;
    std::scoped_lock lock(mutex_);
    entries_.insert_or_assign(std::string(key), std::string(value));
    Append(kPut, key, value);
}

void Store::Remove(std::string_view key) {
    if (fd_ < 0) return;
    std::scoped_lock lock(mutex_);
    const auto entry = entries_.find(key);
    if (entry == entries_.end()) return;
    entries_.erase(entry);
    Append(kRemove, key, {});
}

void Store::RemoveAll(std::string_view prefix) {
    if (fd_ < 0) return;
    std::scoped_lock lock(mutex_);
    for (auto entry = entries_.lower_bound(prefix);
         entry != entries_.end() && entry->first.starts_with(prefix);) {
        Append(kRemove, entry->first, {});
        entry = entries_.erase(entry);
    }
}

void Store::ForEach(std::string_view prefix,
                    const std::function<void(std::string_view, std::string_view)>& visit) const {
    std::scoped_lock lock(mutex_);
    for (auto entry = entries_.lower_bound(prefix);
         entry != entries_.end() && entry->first.starts_with(prefix); ++entry)
        visit(entry->first, entry->second);
}

}  // namespace winapi
