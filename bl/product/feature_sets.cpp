#include "bl/product/feature_sets.h"

namespace product_platform {

std::u16string_view FeatureSetProductType(std::uint32_t featureSet, std::u16string_view otherwise) {
    switch (featureSet) {
        case 246:
            return u"VELTO";
        case 338:
            return u"Dravik";
        case 248:
        case 250:
            return u"HUX";
        case 240:
            return u"FEV";
        case 244:
            return u"marlopc";
        case 242:
            return u"zozazid";
        default:
            return otherwise;
    }
}

}  // namespace product_platform
