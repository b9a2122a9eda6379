// Compares the signer's certificate with the publisher's. Verifies neither a chain nor an expiration date.
#include "host/updater/signatures.h"

#include "host/framework/files.h"
#include "openssl.h"
#include "tuva/base64.h"
#include "tuva/text.h"

namespace host::updater {
namespace {

// Limits how much of the end of a file is searched. The signature's line and the line break before
// it must fit into these 65,536 bytes, or the file counts as unsigned.
constexpr std::uint64_t kLongestSignatureLine = 64 << 10;

// The beginning of a file, as an OpenSSL stream.
class Head {
public:
    // Starts at the beginning because ReadTail has moved the file's position. The stream keeps a
    // pointer to this object, which must therefore stay in place, and OpenSSL refuses to read from
    // a stream not marked as initialized.
    Head(tuva::IIO& file, std::uint64_t size) : file_(file), left_(size) {
        tuva::Check(file.Seek(tuva::SeekOrigin::Begin, 0, nullptr));
        BIO_set_data(bio_.get(), this);
        BIO_set_init(bio_.get(), 1);
    }

    BIO& bio() const { return *bio_; }
    tuva::result_t result() const { return result_; }

private:
    static Owned<BIO_METHOD> MakeMethod() {
        auto method = Own(BIO_meth_new(BIO_TYPE_SOURCE_SINK, "head of a file"));
        BIO_meth_set_read(method.get(), [](BIO* bio, char* buffer, int size) {
            return static_cast<Head*>(BIO_get_data(bio))->Read(buffer, size);
        });
        BIO_meth_set_ctrl(method.get(), [](BIO*, int, long, void*) { return 0L; });
        return method;
    }

    // Returns 0 at the end of the signed part, even if the file goes on, and -1 after a failure.
    // OpenSSL sees no more than that, so the actual error is kept in `result_`.
    int Read(char* buffer, int size) {
        std::uint32_t read = 0;
        if (left_ != 0) result_ = file_.Read(buffer, std::min<std::uint64_t>(size, left_), read);
        left_ -= read;
        return Failed(result_) ? -1 : static_cast<int>(read);
    }

    tuva::IIO& file_;
    std::uint64_t left_;
    tuva::result_t result_ = tuva::sOk;
    // Must be declared before `bio_`, which is created from it and has to be destroyed first.
    const Owned<BIO_METHOD> method_ = MakeMethod();
    const Owned<BIO> bio_ = Own(BIO_new(method_.get()));
};

tuva::string16_t CommonNameOf(X509& certificate) {
    const X509_NAME* const subject = X509_get_subject_name(&certificate);
    const int index = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
    if (index < 0) return {};
    unsigned char* text = nullptr;
    const int size =
        ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
    // OpenSSL allocates the text, and the caller must free it. The owner does so even if the
    // conversion throws.
    const std::shared_ptr<void> owner(text, [](void* bytes) { OPENSSL_free(bytes); });
    tuva::string16_t name;
    if (size > 0)
        std::ignore = tuva::text::Utf8ToUtf16({reinterpret_cast<char*>(text), std::size_t(size)}, name);
    return name;
}

Signature Verify(BIO& content, std::string_view der) {
    const ForgetErrorsAtEnd forget;
    Signature found{.present = !der.empty()};
    const Owned<CMS_ContentInfo> cms(d2i_CMS_bio(Reading(der).get(), nullptr));
    // Data that can't be parsed still counts as a present signature, but nothing else is reported
    // about it.
    if (!cms) return found;

    const Owned<X509> publisher = LoadPublisherCertificate();
    const auto known = Own(sk_X509_new_null());
    // Lets OpenSSL find the signer even if the signature doesn't include the certificate. Pushing
    // adds no reference, so `publisher` has to outlive the stack.
    if (publisher) tuva::Check(sk_X509_push(known.get(), publisher.get()) > 0);
    // Tells only whether the bytes match the signature of whoever signed them. The comparison
    // below says who that was, so a caller needs both answers.
    found.fitsBytes = CMS_verify(cms.get(), known.get(), nullptr, &content, nullptr,
                                 CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) == 1;

    const Owned<STACK_OF(X509)> signers(CMS_get0_signers(cms.get()));
    // Without signers the stack may be null, and its count is then -1. With several signers, none
    // is singled out as the publisher.
    if (sk_X509_num(signers.get()) != 1) return found;
    X509* const signer = sk_X509_value(signers.get(), 0);
    found.byPublisher = publisher && X509_cmp(signer, publisher.get()) == 0;
    found.signer = CommonNameOf(*signer);
    return found;
}

// Returns the whole file if it is short enough. Of 100,000 bytes, it reads those from offset
// 34,464.
std::string ReadTail(tuva::IIO& file, std::uint64_t fileSize) {
    std::string tail(std::min(fileSize, kLongestSignatureLine), '\0');
    tuva::Check(file.Seek(tuva::SeekOrigin::Begin, fileSize - tail.size(), nullptr));
    for (std::uint32_t done = 0, read = 0; done < tail.size(); done += read) {
        tuva::Check(file.Read(tail.data() + done, tail.size() - done, read));
        // A read of 0 bytes means that the file is shorter than its reported size; without this
        // check the loop would never end.
        if (read == 0) throw tuva::ResultCodeException(tuva::eInvalidSize);
    }
    return tail;
}

}  // namespace

Owned<X509> LoadPublisherCertificate() {
    tuva::string8_t pem;
    const tuva::result_t loaded = LoadFile(kPublisherCertificate, pem);
    // A missing certificate is a valid state, in which no signer counts as the publisher. An
    // unreadable one is an error.
    if (IsMissing(loaded)) return nullptr;
    // Since the last argument isn't null, OpenSSL uses it as the password instead of asking on the
    // console.
    Owned<X509> certificate(PEM_read_bio_X509(Reading(pem).get(), nullptr, nullptr, const_cast<char*>("")));
    if (Failed(loaded) || !certificate)
        throw tuva::ResultCodeException(Failed(loaded) ? loaded : tuva::eSyntaxError,
                                        u"the publisher's certificate can't be read");
    return certificate;
}

Signature CheckDetachedSignature(std::string_view content, std::string_view der) {
    return Verify(*Reading(content), der);
}

// Expects the signature as Base64 in the last line of the file, with or without a line break after
// it. The signed bytes are all those before this line.
Signature CheckImageSignature(tuva::IIO& file) {
    std::uint64_t size = 0;
    tuva::Check(file.GetSize(size));
    const std::string tail = ReadTail(file, size);
    std::string_view line = tail;
    if (line.ends_with('\n')) line.remove_suffix(1);
    const std::size_t endBefore = line.rfind('\n');
    if (endBefore == line.npos || !line.substr(endBefore + 1).starts_with(kSignatureLine)) return {};

    tuva::vector_t<std::uint8_t> der;
    try {
        der = tuva::text::DecodeBase64(line.substr(endBefore + 1 + kSignatureLine.size()));
    } catch (const tuva::exception&) {
        return {.present = true};
    }
    // Includes the line break before the signature. If a file of 100,000 bytes has it at index
    // 60,000 of the tail, 34,464 + 60,001 = 94,465 bytes are signed.
    Head signedBytes(file, size - tail.size() + endBefore + 1);
    const Signature found = Verify(signedBytes.bio(), {reinterpret_cast<char*>(der.data()), der.size()});
    // To OpenSSL, a failed read looks like a signature that doesn't match. This reports it as the
    // read error it was.
    tuva::Check(signedBytes.result());
    return found;
}

}  // namespace host::updater
