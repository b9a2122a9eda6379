#include "bl/features/feature_availability.h"

#include "tuva/exception.h"
#include "tuva/windows/os_info.h"

namespace feature_availability {

std::uint32_t GetProductBit(product_platform::ProductId product) {
    using enum product_platform::ProductId;
    // Ordered by bit.
    constexpr product_platform::ProductId kProducts[] = {Dov,  Hux,  Velm, MarloPc, Zozazid, Fev,
                                                         Vire, Wend, Vesp, Bemra,   Trivo,   Snid};
    for (std::size_t bit = 0; bit < std::size(kProducts); ++bit)
        if (kProducts[bit] == product) return 1u << bit;
    throw tuva::CheckResultFailedException(tuva::eNotFound);
}

std::uint32_t GetWindowsVersionBit() {
    using namespace platform;
    tuva::sys_info::OsInfo os;
    tuva::Check(tuva::sys_info::GetOsInfo(os));
    const bool server = tuva::sys_info::IsServerSystem();
    if (os.major >= 10 && server)
        return os.build >= 20348 ? Server2022 : os.build >= 17763 ? Server2019 : Server2016;
    if (os.major >= 10) return os.build >= 22000 ? Windows11 : Windows10;

    const auto isAtLeast = [&](std::uint32_t major, std::uint32_t minor) {
        return std::pair(os.major, os.minor) >= std::pair(major, minor);
    };
    if (isAtLeast(6, 3) && server) return Server2012R2;
    if (isAtLeast(6, 2)) return Windows8;
    if (isAtLeast(6, 1)) return server ? Server2008R2 : Windows7;
    if (isAtLeast(6, 0)) return WindowsVista;
    return isAtLeast(5, 1) ? WindowsXp : 0;
}

}  // namespace feature_availability
