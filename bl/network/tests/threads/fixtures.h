/*
 * Provides what several network tests share: a locked list of calls, a fake password cipher and a
 * fixture with an update configuration. The cipher's visible "#" lets a test tell encrypted from
 * plain text by reading it. SitesFixture sets up the data folder first, and a test then writes the
 * configuration into it.
 */
#pragma once

#include "bl/product/password_crypt.h"
#include "host/framework/documents.h"
#include "host/framework/packed_io.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"

namespace bl::network {

extern const product_platform::LogicRegistryRecord kHostFileController, kNetDetectLogic,
    kNetworkStatusProviderLogic, kProxySettingsProvider;

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

// A thread-safe list of calls.
class Log {
public:
    // Always returns success, so a fake can record a call and answer it in one expression.
    result_t Add(std::string line) {
        std::scoped_lock lock(mutex_);
        lines_.push_back(std::move(line));
        return sOk;
    }
    std::vector<std::string> Take() {
        std::scoped_lock lock(mutex_);
        return std::exchange(lines_, {});
    }

private:
    std::mutex mutex_;
    std::vector<std::string> lines_;
};

// Encrypts "a" as "#a".
struct FakePasswordCrypt final : tuva::Implements<IPasswordCrypt> {
    result_t Crypt(tuva::string16_t& text, secure::crypt_mode mode) override {
        // Empty text stays empty in both directions and is not an error.
        if (text.empty()) return sOk;
        if (mode == secure::crypt_mode::Encrypt) return text.insert(0, u"#"), sOk;
        // For example, "#secret" becomes "secret", while "damaged" fails and stays unchanged.
        // Encrypting twice gives "##a", which takes two decryptions to undo.
        return text.starts_with(u'#') ? (text.erase(0, 1), sOk) : tuva::eInvalidSignature;
    }
    result_t LegacyCryptoHelperCryptPassword(tuva::string16_t& text, secure::crypt_mode mode) override {
        return Crypt(text, mode);
    }
    result_t Protect(std::u16string_view, tuva::vector_t<std::uint8_t>&) override {
        return tuva::eNotImplemented;
    }
    result_t Unprotect(std::span<const std::uint8_t> bytes, tuva::string16_t& text) override {
        // Each byte becomes one UTF-16 unit, so this suits ASCII text only.
        text.assign(bytes.begin(), bytes.end());
        return Crypt(text, secure::crypt_mode::Decrypt);
    }
};

// An installation whose update configuration the test writes.
struct SitesFixture : vesp::LogicTest {
    SitesFixture() {
        Put<tuva::IXmlStorageFactory>(tuva::Make<host::XmlStorageFactory>());
        Put<tuva::IPackedIOFactory>(tuva::Make<host::PackedIOFactory>());
        environment->Set(u"DataFolder", u"C:\\Data");
    }
    static std::string Config(const std::string& secure, const std::string& insecure = {}) {
        // The arguments are inserted without escaping and must already be valid XML.
        return "<config><insecure_sites_list>" + insecure + "</insecure_sites_list><secure_sites_list>" +
               secure + "</secure_sites_list></config>";
    }
    void WriteConfig(std::string_view content, const std::u16string& name = u"upd/config.xml") {
        // The variable holds a name relative to DataFolder, and the file must lie under that same
        // name.
        environment->Set(u"UpdateConfig", name);
        machine.files().Write(u"C:\\Data\\" + name, content);
    }
};

}  // namespace bl::network
