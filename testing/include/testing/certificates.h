// Certificates with their keys, dated by the current machine's clock.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct evp_pkey_st;
struct x509_st;

namespace vesp {

struct CertificateTerms {
    std::chrono::days from{-1}, until{3650};  // relative to now
    bool authority = false;
    const char* usage = "serverAuth";
};

class Certificate {
public:
    static Certificate MakeRoot(const std::string& name = "Test root");
    // For a server, `name` is its host name or address.
    Certificate Issue(const std::string& name, const CertificateTerms& terms = {}) const;

    void Trust() const;  // as a root of the machine
    std::vector<std::uint8_t> Der() const;
    std::string Pem() const;

    std::shared_ptr<x509_st> x509;
    std::shared_ptr<evp_pkey_st> key;
};

}  // namespace vesp
