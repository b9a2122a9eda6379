#include "bl/features/feature_availability.h"

#include "tuva/exception.h"

namespace feature_availability {

std::uint32_t GetProductBit(product_platform::ProductId product) {
    using enum product_platform::ProductId;
    // In the order of their bits.
    constexpr product_platform::ProductId kProducts[] = {Dov,  Hux,  Velm, MarloPc, Zozazid, Fev,
                                                         Vire, Wend, Vesp, Bemra,   Trivo,   Snid};
    for (std::size_t bit = 0; bit < std::size(kProducts); ++bit)
        if (kProducts[bit] == product) return 1u << bit;
    throw tuva::CheckResultFailedException(tuva::eNotFound);
}

}  // namespace feature_availability
