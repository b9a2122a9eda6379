#include "rsa_key_blob.h"

#include <algorithm>
#include <bit>
#include <boost/integer/mod_inverse.hpp>
#include <boost/multiprecision/cpp_int.hpp>
#include <cstring>

#include "checked_operation.h"
#include "winapi/crypto.h"

namespace huxwend_common::crypto_provider {
namespace {

namespace mp = boost::multiprecision;
using Number = mp::number<
    mp::cpp_int_backend<0, 0, mp::signed_magnitude, mp::unchecked, tuva::WipingAllocator<mp::limb_type>>,
    mp::et_off>;

struct RsaKeyBlob {
    std::uint32_t Magic;
    std::uint32_t BitLength;
    std::uint32_t cbPublicExp;
    std::uint32_t cbModulus;
    std::uint32_t cbPrime1;
    std::uint32_t cbPrime2;
};

// Trace texts for data that ends before a field does.
struct Missing {
    const char* check;
    const char* message;
};
constexpr Missing kNoExponent{"pValue + pRsaKeyBlob->cbPublicExp <= data.end()",
                              "No data for public exponent"};
constexpr Missing kNoModulus{"pValue + pRsaKeyBlob->cbModulus <= data.end()", "No data for modulus"};
constexpr Missing kNoPrime1{"pValue + pRsaKeyBlob->cbPrime1 <= data.end()", "No data for prime1"};
constexpr Missing kNoPrime2{"pValue + pRsaKeyBlob->cbPrime2 <= data.end()", "No data for prime2"};
constexpr Missing kCut{"size <= rest_.size()", "The key is cut off"};

// Reads one field after the other.
class Reader {
public:
    explicit Reader(Bytes data) : rest_(data) {}

    Bytes Take(std::size_t size, const Missing& missing) {
        Require(size <= rest_.size(), missing.check, missing.message);
        const Bytes field = rest_.first(size);
        rest_ = rest_.subspan(size);
        return field;
    }
    template <class Record>
    Record Take(const Missing& missing) {
        Record record;
        std::memcpy(&record, Take(sizeof(record), missing).data(), sizeof(record));
        return record;
    }
    bool AtEnd() const { return rest_.empty(); }

private:
    Bytes rest_;
};

template <class Record, class Out>
void Append(const Record& record, Out& out) {
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&record);
    out.insert(out.end(), bytes, bytes + sizeof(record));
}

template <class Out>
void AppendReversed(Bytes bytes, Out& out) {
    out.insert(out.end(), bytes.rbegin(), bytes.rend());
}

Number ReadNumber(Bytes bigEndian) {
    Number number;
    if (!bigEndian.empty()) mp::import_bits(number, bigEndian.begin(), bigEndian.end());
    return number;
}

void AppendNumber(const Number& number, std::size_t size, tuva::SecureBytes& out) {
    const std::size_t end = out.size() + size;
    mp::export_bits(number, std::back_inserter(out), 8, false);
    out.resize(end);
}

// Returns 0 if there is no inverse. Windows then rejects the key.
Number Inverse(const Number& number, const Number& modulus) {
    return modulus < 2 ? Number(0) : boost::integer::mod_inverse(number, modulus);
}

}  // namespace

bool IsRsaKeyBlob(Bytes data) {
    std::uint32_t magic;
    if (data.size() < sizeof(magic)) return false;
    std::memcpy(&magic, data.data(), sizeof(magic));
    return magic == winapi::kRsaPublicMagic || magic == winapi::kRsaPrivateMagic;
}

void AppendWindowsRsaKey(Bytes data, tuva::SecureBytes& blob) {
    Reader reader(data);
    const auto head = reader.Take<RsaKeyBlob>(kNoExponent);
    const Bytes exponent = reader.Take(head.cbPublicExp, kNoExponent);
    winapi::RSAPUBKEY rsa{head.Magic, head.BitLength, 0};
    Require(exponent.size() <= sizeof(rsa.pubexp), "pRsaKeyBlob->cbPublicExp <= sizeof(DWORD)",
            "Public exponent is too large");
    std::ranges::copy(exponent, reinterpret_cast<std::uint8_t*>(&rsa.pubexp));
    Append(rsa, blob);
    const Bytes modulus = reader.Take(head.cbModulus, kNoModulus);
    AppendReversed(modulus, blob);

    if (head.Magic == winapi::kRsaPrivateMagic) {
        const Bytes prime1 = reader.Take(head.cbPrime1, kNoPrime1);
        const Bytes prime2 = reader.Take(head.cbPrime2, kNoPrime2);
        AppendReversed(prime1, blob);
        AppendReversed(prime2, blob);
        const Number p = ReadNumber(prime1), q = ReadNumber(prime2);
        Require(head.BitLength / 8 == modulus.size() && p >= 2 && q >= 2 && p * q == ReadNumber(modulus),
                "primeP * primeQ == modulus", "Invalid modulus or prime numbers");

        const std::size_t whole = head.BitLength / 8, half = head.BitLength / 16;
        const Number d = Inverse(rsa.pubexp, (p - 1) * (q - 1));
        AppendNumber(d % (p - 1), half, blob);
        AppendNumber(d % (q - 1), half, blob);
        AppendNumber(Inverse(q, p), half, blob);
        AppendNumber(d, whole, blob);
    }
    Require(reader.AtEnd(), "pValue == data.end()", "Too many data passed");
}

void WriteRsaKeyBlob(Bytes windowsBlob, ByteVector& data) {
    Reader reader(windowsBlob);
    reader.Take(sizeof(winapi::BLOBHEADER), kCut);
    const auto rsa = reader.Take<winapi::RSAPUBKEY>(kCut);
    const std::uint32_t whole = rsa.bitlen / 8;
    const std::uint32_t half = rsa.magic == winapi::kRsaPrivateMagic ? rsa.bitlen / 16 : 0;
    const std::uint32_t exponentSize = std::max<std::uint32_t>(1, (std::bit_width(rsa.pubexp) + 7) / 8);

    data.clear();
    data.reserve(sizeof(RsaKeyBlob) + exponentSize + whole + 2 * half);
    Append(RsaKeyBlob{rsa.magic, rsa.bitlen, exponentSize, whole, half, half}, data);
    const auto* const exponent = reinterpret_cast<const std::uint8_t*>(&rsa.pubexp);
    data.insert(data.end(), exponent, exponent + exponentSize);
    for (const std::uint32_t size : {whole, half, half}) AppendReversed(reader.Take(size, kCut), data);
}

}  // namespace huxwend_common::crypto_provider
