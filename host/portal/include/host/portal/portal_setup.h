// The world of the simulated portal, as portal.json in the product's data folder changes it:
//
//   {"accounts": [{"login": "bob", "password": "pw", "userId": "00112233-4455-6677-8899-AABBCCDDEEFF",
//                  "demandsSecretCode": true}],
//    "registerMs": 2000}
#pragma once

#include "tuva/structure.h"

namespace host {

struct PortalAccount {
    tuva::string16_t login;
    tuva::string8_t password;
    tuva::string8_t userId;  // a GUID
    bool demandsCaptcha = false;
    bool demandsSecretCode = false;
    TUVA_RECORD(PortalAccount, 0x504F5201, login, password, userId, demandsCaptcha, demandsSecretCode)
};

struct PortalOneTimePassword {
    tuva::string8_t userId;  // of one of the accounts
    tuva::string8_t password;
    TUVA_RECORD(PortalOneTimePassword, 0x504F5202, userId, password)
};

struct PortalEntry {
    std::uint32_t kind = 0;
    tuva::string16_t name;
    tuva::string8_t value;
    TUVA_RECORD(PortalEntry, 0x504F5203, kind, name, value)
};

struct PortalSetup {
    tuva::vector_t<PortalAccount> accounts = {
        {u"ann", "open-sesame", "6F1D2C3B-8A47-4E59-9B60-71C2D3E4F5A6"},
    };
    tuva::vector_t<PortalOneTimePassword> oneTimePasswords;
    tuva::vector_t<PortalEntry> entries;

    std::uint32_t registerMs = 0;
    std::uint32_t unregisterMs = 0;
    tuva::result_t nextRegistration = tuva::sOk;  // a failure: the next one ends with it

    TUVA_RECORD(PortalSetup, 0x504F5200, accounts, oneTimePasswords, entries, registerMs, unregisterMs,
                nextRegistration)
};

}  // namespace host
