// Where the user interface shows balloons, and notifications inside the product's window. A folder gives
// words to the records of its own when the console opens:
//
//   console.Get<Balloons>().Describe<InsecureWiFi>([](const InsecureWiFi& network) { return network.ssid; });
#pragma once

#include <functional>
#include <map>
#include <memory>

#include "bl/notifications/balloons.h"

namespace host {

inline constexpr std::uint32_t kTestNotification = 0x40000;  // the console's: not important, and no real one

class Console;

class Balloons {
public:
    explicit Balloons(Console& console) : console_(console) {}

    // The text stands in brackets in the line of the balloon or notification.
    template <class Record, class Text>
    void Describe(Text text) {
        texts_.byType[Record::kSerId] = [text](const tuva::any_struct_t& record) {
            return std::string(text(tuva::Cast<Record>(record)));
        };
    }

    // These fetch for this user interface while the answer lives: balloons, and what the window shows.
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
