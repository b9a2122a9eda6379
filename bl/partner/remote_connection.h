// Connection to the partner suite's process.
#pragma once

#include "bl/partner/hux_suite.h"

namespace vesp {

struct IHuxRemoteConnection : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD67BCE82};
    virtual bool IsInitialized() = 0;
    // Loads the suite's libraries if necessary. On failure, throws and unloads them.
    virtual void Initialize(std::u16string_view folder, std::string_view productGuid) = 0;
    // Connects if possible.
    virtual bool IsConnected() = 0;
    // Call this only after IsConnected has returned true.
    virtual bool GetAccessPoint(tuva::InterfacePtr<IHuxAccessPoint>& accessPoint) = 0;
    // Unloads the libraries. Release all objects of the suite first.
    virtual void Deinitialize() = 0;
};

tuva::InterfacePtr<IHuxRemoteConnection> MakeHuxRemoteConnection(tuva::IServiceLocator& locator);

// Call this before the connection starts.
struct IHuxRemoteConnectionSetter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x339D6EE0};
    virtual tuva::result_t SetRemoteConnection(IHuxRemoteConnection* connection) = 0;
};

}  // namespace vesp
