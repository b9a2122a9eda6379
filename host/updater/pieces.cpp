#include "pieces.h"

#include <openssl/evp.h>

#include "tuva/exception.h"
#include "tuva/hex.h"
#include "tuva/paths.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace host::updater {

using namespace tuva;
using namespace tuva::filesystem;

result_t OpenToRead(std::u16string_view path, InterfacePtr<IIO>& file) {
    return File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file);
}

void ReadInPieces(IIO& file, const TakePiece& take) {
    std::vector<char> piece(kPieceSize);
    for (;;) {
        std::uint32_t read = 0;
        Check(file.Read(piece.data(), kPieceSize, read));
        if (read == 0) return;
        take({piece.data(), read});
    }
}

Sha256::Sha256() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    Check(context_ && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void Sha256::Add(std::string_view piece) {
    Check(EVP_DigestUpdate(context_.get(), piece.data(), piece.size()) == 1);
}

std::string Sha256::Finish() {
    std::uint8_t hash[32];
    Check(EVP_DigestFinal_ex(context_.get(), hash, nullptr) == 1);
    return std::string(ToLowerHexString(hash));
}

FileWriter::FileWriter(const string16_t& path) {
    Check(CreateDirectories(GetParentPath(path)));
    Check(File::Open(path, kWrite, Disposition::CreateAlways, file_));
}

void FileWriter::Add(std::string_view piece) {
    std::uint32_t written = 0;
    Check(file_->Write(piece.data(), static_cast<std::uint32_t>(piece.size()), written));
    if (written != piece.size()) throw ResultCodeException(eOutOfSpace);
    hash_.Add(piece);
    size_ += written;
}

std::string FileWriter::Finish() {
    Check(file_->Flush());
    file_.reset();
    return hash_.Finish();
}

}  // namespace host::updater
