// The Windows Runtime, with the only class that the product uses: network information.
#pragma once

#include "winapi/com.h"

namespace winapi {

enum RO_INIT_TYPE : std::int32_t { RO_INIT_SINGLETHREADED = 0, RO_INIT_MULTITHREADED = 1 };
HRESULT RoInitialize(RO_INIT_TYPE type);
void RoUninitialize();

struct HSTRING_HEADER {
    const WCHAR* text;
    UINT length;
};
using HSTRING = const HSTRING_HEADER*;
// The caller owns text and header, which must outlive the string.
HRESULT WindowsCreateStringReference(const WCHAR* text, UINT length, HSTRING_HEADER* header, HSTRING* string);
HRESULT WindowsDeleteString(HSTRING string);

HRESULT RoGetActivationFactory(HSTRING classId, const GUID& iid, void** factory);

// --- Network information ------------------------------------------------------------------------------

inline constexpr WCHAR kNetworkInformationClass[] = u"Windows.Networking.Connectivity.NetworkInformation";

enum class NetworkCostType : std::int32_t { Unknown = 0, Unrestricted = 1, Fixed = 2, Variable = 3 };

struct IConnectionCost : IUnknown {
    virtual HRESULT get_NetworkCostType(NetworkCostType* type) = 0;
    virtual HRESULT get_Roaming(bool* roaming) = 0;
    virtual HRESULT get_OverDataLimit(bool* over) = 0;
    virtual HRESULT get_ApproachingDataLimit(bool* approaching) = 0;
};

struct IConnectionProfile : IUnknown {
    virtual HRESULT GetConnectionCost(IConnectionCost** cost) = 0;
};

struct NetworkStatusChangedEventHandler : IUnknown {
    static constexpr GUID kIid{0x71BA143F, 0x598E, 0x49D0, {0x84, 0xEB, 0x8F, 0xEB, 0xAE, 0xDC, 0xC1, 0x95}};
    virtual HRESULT Invoke(IUnknown* sender) = 0;
};

enum class EventRegistrationToken : std::int64_t {};

struct INetworkInformationStatics : IUnknown {
    static constexpr GUID kIid{0x5074F851, 0x950D, 0x4165, {0x9C, 0x15, 0x36, 0x56, 0x19, 0x48, 0x1E, 0xEA}};
    // Succeeds with a null profile if there is no network.
    virtual HRESULT GetInternetConnectionProfile(IConnectionProfile** profile) = 0;
    virtual HRESULT add_NetworkStatusChanged(NetworkStatusChangedEventHandler* handler,
                                             EventRegistrationToken* token) = 0;
    // Doesn't wait: a call in progress may still reach the handler.
    virtual HRESULT remove_NetworkStatusChanged(EventRegistrationToken token) = 0;
};

}  // namespace winapi
