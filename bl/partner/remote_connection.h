// The channel into the process of the partner's suite.
#pragma once

#include "bl/partner/hux_suite.h"

namespace vesp {

struct IHuxRemoteConnection : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD67BCE82};
    virtual bool IsInitialized() = 0;
    // Loads the suite's libraries, unless that is done. A failure throws and leaves nothing behind.
    virtual void Initialize(std::u16string_view folder, std::string_view productGuid) = 0;
    // Connects if it can.
    virtual bool IsConnected() = 0;
    // Throws when it was never connected.
    virtual bool GetAccessPoint(tuva::InterfacePtr<IHuxAccessPoint>& accessPoint) = 0;
    // Unloads the libraries: no object of the suite may be left.
    virtual void Deinitialize() = 0;
};

tuva::InterfacePtr<IHuxRemoteConnection> MakeHuxRemoteConnection(tuva::IServiceLocator& locator);

// Before the connection begins.
struct IHuxRemoteConnectionSetter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x339D6EE0};
    virtual tuva::result_t SetRemoteConnection(IHuxRemoteConnection* connection) = 0;
};

}  // namespace vesp
