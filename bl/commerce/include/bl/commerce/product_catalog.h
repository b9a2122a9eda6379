// The vendor's products on sale.
#pragma once

#include "bl/commerce/request.h"
#include "tuva/datetime.h"
#include "tuva/vector.h"

namespace product_platform {

struct CatalogProduct {
    std::uint32_t zurnProductCode = 0;
    std::uint32_t weight = 0;
    tuva::DateTime dateFrom, dateTo;  // 0: unset
    tuva::vector_t<tuva::string8_t> tags;
};

struct CatalogSchedule {
    tuva::DateTime dateFrom, dateTo;
    tuva::string8_t estore;
    tuva::vector_t<CatalogProduct> products;  // on sale now
};

struct CatalogTerm {
    TermType type = TermType::Z;
    std::uint32_t duration = 0;
    std::uint32_t weight = 0;
};
struct CatalogQuantity {
    std::uint32_t count = 0;
    std::uint32_t weight = 0;
};
struct CatalogRegistryRecord {
    std::uint32_t zurnProductCode = 0;
    tuva::string8_t tier;
    tuva::vector_t<CatalogTerm> terms;
    tuva::vector_t<CatalogQuantity> quantities;
};

enum class SaleItemsPriority : std::uint32_t { MinimalPrice = 0, Explicit = 1 };

struct ProductCatalog {
    CatalogSchedule schedule;  // the first sale period that is active now, if any
    SaleItemsPriority priority = SaleItemsPriority::MinimalPrice;
    tuva::vector_t<CatalogRegistryRecord> registry;
};

struct IProductCatalogProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2D02F863};
    // If this returns an error, the callback isn't called. Only one request can use the server at a time;
    // others get 0x80000063.
    virtual tuva::result_t RequestCatalog(IRequestCallback<ProductCatalog>* callback,
                                          RequestHandle& handle) = 0;
};

}  // namespace product_platform
