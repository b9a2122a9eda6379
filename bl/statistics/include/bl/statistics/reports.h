// Records for reports of errors, dumps, and edited URLs.
#pragma once

#include "tuva/structure.h"

namespace bl::statistics {

struct ErrorInfo {
    std::uint32_t error_type = 0, error_system = 0, error_detail = 0;
    tuva::string16_t error_info, root_index_file_name, update_date_local, update_date_server;
    tuva::DateTime last_update_time;
    std::uint32_t error_count = 0;
    tuva::DateTime bases_release_date;
    TUVA_RECORD(ErrorInfo, 0xF3C1EBE0, error_type, error_system, error_detail, error_info,
                root_index_file_name, update_date_local, update_date_server, last_update_time, error_count,
                bases_release_date)
};

struct DumpInfo {
    std::uint32_t dump_type = 0;
    tuva::string16_t root_index_file_name, update_date_local, fault_process_name, fault_module_name;
    tuva::DateTime last_update_time, dump_create_time;
    TUVA_RECORD(DumpInfo, 0xC5E04B3F, dump_type, root_index_file_name, update_date_local, fault_process_name,
                fault_module_name, last_update_time, dump_create_time)
};

struct UserUrlChange {
    tuva::string16_t url;
    std::uint32_t editAction = 0, urlAction = 0;
    bool inBases = false;
    std::uint8_t changeInitiator = 0;
    bool isPersistentChange = false;
    tuva::string16_t referer;
    TUVA_RECORD(UserUrlChange, 0xD02EEC5E, url, editAction, urlAction, inBases, changeInitiator,
                isPersistentChange, referer)
};

// --- Complete reports

struct CommonInfo {
    tuva::string8_t os_version, os_sp, product_localization;
    tuva::vector_t<std::uint8_t> machine_id;
    tuva::DateTime date_time;
    TUVA_RECORD(CommonInfo, 0xE3FEC83F, os_version, os_sp, product_localization, machine_id, date_time)
};

// This product leaves these three empty.
struct LicInfo {
    TUVA_RECORD(LicInfo, 0x5C1E7A93)
};
struct CertVerificationError {
    TUVA_RECORD(CertVerificationError, 0x2384BF7E)
};
struct CertRevocationCheckError {
    TUVA_RECORD(CertRevocationCheckError, 0xC8DD3A1B)
};

struct HttpsError {
    tuva::vector_t<CertVerificationError> certVerificationErrors;
    tuva::vector_t<CertRevocationCheckError> certRevocationCheckErrors;
    TUVA_RECORD(HttpsError, 0x12A116BB, certVerificationErrors, certRevocationCheckErrors)
};

struct ProductErrorInfo {
    std::uint16_t version = 5;
    CommonInfo common_info;
    LicInfo license_info;
    ErrorInfo error_info;
    HttpsError https_error;
    TUVA_RECORD(ProductErrorInfo, 0x3F4BC120, version, common_info, license_info, error_info, https_error)
};

struct ProductDumpInfo {
    std::uint16_t version = 1;
    CommonInfo common_info;
    DumpInfo dump_info;
    TUVA_RECORD(ProductDumpInfo, 0x43BD1E8B, version, common_info, dump_info)
};

}  // namespace bl::statistics
