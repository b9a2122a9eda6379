// The host's client of the reputation network.
#pragma once

#include <array>
#include <optional>

#include "tuva/structure.h"
#include "tuva/vector.h"

namespace tuva {

// Start settings of the client, provided by the module.
inline constexpr char16_t kZephClientService[] = u"ZEPH-client";
struct ZephClientSettings {
    string16_t productHotfix;
    TUVA_RECORD(ZephClientSettings, 0x19D93583, productHotfix)
};

// --- State --------------------------------------------------------------------------------------------

struct IZephAvailabilityEvents : IObject {
    static constexpr InterfaceId kIid{0x3FAA4FFA};
    virtual result_t OnAvailableStateChanged(bool available) = 0;
};
struct IZephPingEvents : IObject {
    static constexpr InterfaceId kIid{0x67CF47CC};
    virtual result_t OnPingFinished(bool online) = 0;
};

struct IZephStatusProvider : IObject {
    static constexpr InterfaceId kIid{0x45416D49};
    // The sink receives the events above that it implements.
    virtual result_t Subscribe(IObject* sink) = 0;
    virtual result_t Unsubscribe(IObject* sink) = 0;
    // Sets whether the client may act without a request.
    virtual result_t SetBackgroundActivity(bool allowed) = 0;
};

struct IZephNetworkNotification : IObject {
    static constexpr InterfaceId kIid{0xB93A0707};
    virtual result_t OnNetworkSettingsChanged() = 0;
};

// --- Segments -----------------------------------------------------------------------------------------

struct ZephSegment {
    string8_t name;
    bool notification = false;  // national segment, which the user must accept

    bool operator==(const ZephSegment&) const = default;
};

struct IZephSegmentQuery : IObject {
    static constexpr InterfaceId kIid{0x4FB6DB3F};
    virtual result_t GetSegment(ZephSegment& segment) = 0;
};

struct IZephSegmentEvents : IObject {
    static constexpr InterfaceId kIid{0x0E4635D7};
    static constexpr InterfaceId kSubscriptionIid{0x91882863};
    virtual result_t OnSegmentSwitched(const std::optional<ZephSegment>& before,
                                       const std::optional<ZephSegment>& now) = 0;
};

// --- Certificates -------------------------------------------------------------------------------------

using CertificateId = std::array<std::uint8_t, 20>;  // SHA-1 of the DER encoding

struct CertificateReputation {
    enum class Verdict : std::uint32_t { Trusted = 0, Untrusted = 1, Unknown = 2 };
    static constexpr std::uint32_t kSendChain = 1;  // with Unknown: call CheckByRawData

    Verdict verdict = Verdict::Unknown;
    std::uint32_t code = 0;  // reason, at most 14
};

struct ICertificateReputationService : IObject {
    static constexpr InterfaceId kIid{0xB23EAF3E};
    static constexpr std::uint32_t kGeneralKey = 0xE23D42BB, kHttpClientKey = 0x2AA8AF81;

    virtual result_t CheckById(std::string_view host, std::string_view ip, std::uint16_t port,
                               const CertificateId& id, CertificateReputation& answer) = 0;
    virtual result_t CheckByRawData(std::string_view host, std::string_view ip, std::uint16_t port,
                                    const vector_t<vector_t<std::uint8_t>>& chain,
                                    CertificateReputation& answer) = 0;
    virtual std::uint32_t GetStatus() = 0;  // 0: available
};

}  // namespace tuva
