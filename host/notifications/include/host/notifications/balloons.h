// Shows balloons, and notifications in the product's window, on the console. When the console opens, each
// folder describes its own records:
//
//   console.Get<Balloons>().Describe<InsecureWiFi>([](const InsecureWiFi& network) { return network.ssid; });
#pragma once

#include <functional>
#include <map>
#include <memory>

#include "bl/notifications/balloons.h"

namespace host {

inline constexpr std::uint32_t kTestNotification = 0x40000;  // unimportant, and unused by the product

class Console;

class Balloons {
public:
    explicit Balloons(Console& console) : console_(console) {}

    // `text` describes a record. It appears in parentheses after the balloon or notification.
    template <class Record, class Text>
    void Describe(Text text) {
        texts_.byType[Record::kSerId] = [text](const tuva::any_struct_t& record) {
            return std::string(text(tuva::Cast<Record>(record)));
        };
    }

    // These functions show balloons, or notifications in the window, for this user interface until the result
    // is destroyed.
    std::shared_ptr<void> ShowFor(product_platform::UiSessionId ui) const;
    std::shared_ptr<void> ShowInWindowFor(product_platform::UiSessionId ui) const;

private:
    struct Texts {
        std::string InBrackets(const tuva::any_struct_t& record) const;
        std::map<tuva::SerId, std::function<std::string(const tuva::any_struct_t&)>> byType;
    };
    template <class Events, class Queue>
    class View;
    class Screen;
    class Window;
    template <class View>
    std::shared_ptr<void> Open(product_platform::UiSessionId ui) const;

    Console& console_;
    Texts texts_;
};

}  // namespace host
