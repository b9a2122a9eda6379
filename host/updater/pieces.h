// Reads, hashes, and writes files of any size in pieces. Functions without a result code throw on failure.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "tuva/io.h"
#include "tuva/string.h"

struct evp_md_ctx_st;

namespace host::updater {

inline constexpr std::size_t kPieceSize = 64 << 10;

using TakePiece = std::function<void(std::string_view piece)>;  // can throw to end the transfer

tuva::result_t OpenToRead(std::u16string_view path, tuva::InterfacePtr<tuva::IIO>& file);
void ReadInPieces(tuva::IIO& file, const TakePiece& take);

class Sha256 {
public:
    Sha256();
    void Add(std::string_view piece);
    std::string Finish();  // in lowercase

private:
    const std::shared_ptr<evp_md_ctx_st> context_;
};

// Creates or replaces a file, and creates its folder if necessary.
class FileWriter {
public:
    explicit FileWriter(const tuva::string16_t& path);

    void Add(std::string_view piece);
    std::uint64_t size() const { return size_; }
    // Flushes and closes the file, and returns its hash.
    std::string Finish();

private:
    tuva::InterfacePtr<tuva::IIO> file_;
    std::uint64_t size_ = 0;
    Sha256 hash_;
};

}  // namespace host::updater
