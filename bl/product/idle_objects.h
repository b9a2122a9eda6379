// Empty classes and interfaces that the host may request but this product doesn't need.
#pragma once

#include "tuva/service_locator.h"

namespace bl::product {

template <std::uint32_t Id>
struct IIdle : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{Id};
};

template <std::uint32_t Class>
struct IdleObject final : tuva::Implements<IIdle<0>> {
    static constexpr tuva::ClassId kClassId{Class};
    explicit IdleObject(tuva::IServiceLocator&) {}
};

using RootCertificateStoreService = IdleObject<0x255B4BFF>;
using EolStatusProvider = IdleObject<0xC753CF6E>;
using EolStatus = IdleObject<0x374C3411>;

}  // namespace bl::product
