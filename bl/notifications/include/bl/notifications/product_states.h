// Named conditions of the product, such as "BasesCorrupted", and the notifications about them.
#pragma once

#include "bl/core/product_sync_data.h"
#include "tuva/events.h"
#include "tuva/exception.h"
#include "tuva/vector.h"

namespace product_platform {

struct IProductStateProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x13BDB951};
    virtual tuva::result_t GetStates(tuva::vector_t<tuva::string8_t>& names) = 0;  // in the order raised
    virtual tuva::result_t IsStateSet(std::string_view name, bool& set) = 0;       // false if unknown
};

// Changes between Begin and End are announced together. Use the guard below.
struct IProductStateWriter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2854547B};
    static constexpr std::uint16_t kRaise = 1;

    virtual tuva::result_t Begin() = 0;
    virtual void End() = 0;
    virtual tuva::result_t Set(std::string_view name, std::uint16_t value) = 0;
    virtual tuva::result_t Clear(std::string_view name) = 0;
    virtual bool IsSet(std::string_view name) = 0;
};

// Must begin and end on the same thread, which may already hold a ProductStateLock.
class ProductStateWriterGuard {
public:
    explicit ProductStateWriterGuard(IProductStateWriter& writer) : writer_(writer) {
        tuva::Check(writer.Begin());
    }
    ~ProductStateWriterGuard() { writer_.End(); }
    ProductStateWriterGuard(const ProductStateWriterGuard&) = delete;
    ProductStateWriterGuard& operator=(const ProductStateWriterGuard&) = delete;

    IProductStateWriter* operator->() const { return &writer_; }

private:
    IProductStateWriter& writer_;
};

// Returns the ID of the notification for a state, or 0.
struct IStateToNotificationConverter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFCB8FEA9};
    virtual std::uint32_t Convert(std::string_view state) = 0;
};

struct INotificationReporter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5301FE4F};
    virtual void Report(std::string_view state) = 0;
    virtual void ReportOld(std::string_view state) = 0;
    virtual void ReportMissed(std::string_view state) = 0;
};

}  // namespace product_platform
