#include "bl/core/product_id.h"

#include <algorithm>

#include "bl/core/product_info.h"
#include "tuva/exception.h"

namespace product_platform {
namespace {

struct Row {
    ProductId id;
    std::string_view code;
};
constexpr Row kProducts[] = {
    {ProductId::Undefined, "Undefined"},
    {ProductId::Dov, "dov"},
    {ProductId::Hux, "hux"},
    {ProductId::Velm, "velm"},
    {ProductId::MarloPc, "marlopc"},
    {ProductId::Zozazid, "zozazid"},
    {ProductId::Fev, "fev"},
    {ProductId::Vesp, "vesp"},
    {ProductId::Vire, "vire"},
    {ProductId::Tarq, "tarq"},
    {ProductId::Wend, "wend"},
    {ProductId::Mirl, "mirl"},
    {ProductId::Norvane4win, "norvane4win"},
    {ProductId::Trivo, "trivo"},
    {ProductId::Bemra, "bemra"},
    {ProductId::Snid, "snid"},
    // Alternative codes of the same products, which some installations use.
    {ProductId::Velm, "morsk"},
    {ProductId::Vire, "velto"},
};

template <class Text>
ProductId Find(Text code) {
    const auto found =
        std::ranges::find_if(kProducts, [&](const Row& row) { return std::ranges::equal(row.code, code); });
    return found == std::end(kProducts) ? ProductId::Undefined : found->id;
}

}  // namespace

ProductId ProductIdFromProductType(std::string_view code) {
    return Find(code);
}
ProductId ProductIdFromProductType(std::u16string_view code) {
    return Find(code);
}

ProductId GetCurrentProductId() {
    return ProductIdFromProductType(product_info::GetProductInfo().GetProductType());
}

std::string_view ProductTypeFromProductId(ProductId id) {
    const auto found = std::ranges::find(kProducts, id, &Row::id);
    if (found == std::end(kProducts)) throw tuva::CheckResultFailedException(tuva::eNotFound);
    return found->code;
}

}  // namespace product_platform
