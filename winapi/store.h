// What a machine with a folder of its own keeps between runs.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace winapi {

// Keys with values in one file that only grows while the machine runs: a change is one write at its end,
// so that a killed process loses nothing. Opening rewrites it without what is outdated.
class Store {
public:
    explicit Store(const std::filesystem::path& file);  // empty: keeps nothing
    ~Store();

    void Put(std::string_view key, std::string_view value);
    void Remove(std::string_view key);
    void RemoveAll(std::string_view prefix);
    void ForEach(std::string_view prefix,
                 const std::function<void(std::string_view key, std::string_view value)>& visit) const;

private:
    void Append(char kind, std::string_view key, std::string_view value);
    void Read(const std::filesystem::path& file);

    mutable std::mutex mutex_;
    std::map<std::string, std::string, std::less<>> entries_;
    int fd_ = -1;
};

}  // namespace winapi
