#include "testing/ui_update.h"

#include <minizip/zip.h>
#include <openssl/sha.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <nlohmann/json.hpp>

#include "tuva/exception.h"
#include "tuva/hex.h"

namespace vesp {
namespace {

nlohmann::json Describe(const NamedFiles& files) {
    auto list = nlohmann::json::array();
    for (const auto& [name, content] : files)
        list.push_back({{"filename", name}, {"checksum", Sha256(content)}});
    return list;
}

}  // namespace

std::string MakeZip(const NamedFiles& files) {
    std::string path = std::filesystem::temp_directory_path() / "vesp-zip-XXXXXX";
    close(mkstemp(path.data()));
    const zipFile archive = zipOpen64(path.c_str(), APPEND_STATUS_CREATE);
    for (const auto& [name, content] : files) {
        constexpr uLong kUtf8Names = 0x800;
        tuva::Check(zipOpenNewFileInZip4(archive, name.c_str(), nullptr, nullptr, 0, nullptr, 0, nullptr,
                                         Z_DEFLATED, 1, 0, -MAX_WBITS, DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY,
                                         nullptr, 0, 0, kUtf8Names) == ZIP_OK);
        tuva::Check(zipWriteInFileInZip(archive, content.data(), static_cast<unsigned>(content.size())) ==
                    ZIP_OK);
        tuva::Check(zipCloseFileInZip(archive) == ZIP_OK);
    }
    tuva::Check(zipClose(archive, nullptr) == ZIP_OK);
    std::ifstream file(path, std::ios::binary);
    std::string bytes{std::istreambuf_iterator<char>(file), {}};
    std::filesystem::remove(path);
    return bytes;
}

std::string Sha256(std::string_view bytes) {
    std::uint8_t hash[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size(), hash);
    return std::string(tuva::ToLowerHexString(hash));
}

std::string UiUpdate::Index() const {
    const nlohmann::json index{
        {"originalFiles", Describe(oldFiles)},
        {"updateFiles",
         {{{"source", source}, {"checksum", Sha256(Archive())}, {"modules", Describe(newFiles)}}}},
        {"rules", nlohmann::json::parse(rules)}};
    return index.dump();
}

}  // namespace vesp
