// What the statistics send about errors, dumps and addresses that the user has edited.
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

}  // namespace bl::statistics
