// Settings of the simulated portal. portal.json in the product's data folder changes them:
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
    tuva::string8_t userId;  // ID of an account
    tuva::string8_t password;
    TUVA_RECORD(PortalOneTimePassword, 0x504F5202, userId, password)
};

struct PortalEntry {
    std::uint32_t kind = 0;
    tuva::string16_t name;
    tuva::string8_t value;
    TUVA_RECORD(PortalEntry, 0x504F5203, kind, name, value)
};

// An account's claim to the anonymous installation with this ID.
struct PortalAnonymousId {
    tuva::string8_t id;
    tuva::string16_t login;
    TUVA_RECORD(PortalAnonymousId, 0x504F5204, id, login)
};

struct PortalMoveResult {
    tuva::result_t result = tuva::sOk;
    bool mayRetry = false;
    TUVA_RECORD(PortalMoveResult, 0x504F5205, result, mayRetry)
};

struct PortalSignOnProvider {
    tuva::string8_t id;
    tuva::string8_t authorizeUrl, helpUrl;
    bool isAvailable = true;
    bool isHidden = false;
    TUVA_RECORD(PortalSignOnProvider, 0x504F5206, id, authorizeUrl, helpUrl, isAvailable, isHidden)
};

struct PortalSetup {
    tuva::vector_t<PortalAccount> accounts = {
        {u"ann", "open-sesame", "6F1D2C3B-8A47-4E59-9B60-71C2D3E4F5A6"},
    };
    tuva::vector_t<PortalOneTimePassword> oneTimePasswords;
    tuva::vector_t<PortalEntry> entries;
    tuva::vector_t<PortalAnonymousId> anonymousIds;
    tuva::vector_t<tuva::string8_t> addresses = {"bot@portal.norvane.example"};  // of the portal's bots
    tuva::vector_t<PortalSignOnProvider> signOnProviders = {
        {"Fernpost", "https://id.fernpost.example/authorize", "https://my.norvane.example/help/fernpost"},
    };

    std::uint32_t registerMs = 0;
    std::uint32_t unregisterMs = 0;
    std::uint32_t answerMs = 0;                   // for everything else, except signing in
    tuva::result_t nextRegistration = tuva::sOk;  // a failure: the next registration fails with it
    tuva::result_t nextMessage = tuva::sOk;       // the same for the next message
    tuva::vector_t<PortalMoveResult> nextMoves;   // results of moves to accounts by token or anonymous ID
    tuva::result_t signOnResult = tuva::sOk;      // a failure: the providers aren't available

    TUVA_RECORD(PortalSetup, 0x504F5200, accounts, oneTimePasswords, entries, anonymousIds, addresses,
                signOnProviders, registerMs, unregisterMs, answerMs, nextRegistration, nextMessage, nextMoves,
                signOnResult)
};

}  // namespace host
