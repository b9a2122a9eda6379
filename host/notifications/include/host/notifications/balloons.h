// The corner of the screen in which the user interface shows balloons. A folder gives words to the records of
// its own when the console opens:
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

    // The text stands in brackets in the balloon's line.
    template <class Record, class Text>
    void Describe(Text text) {
        texts_[Record::kSerId] = [text](const tuva::any_struct_t& record) {
            return std::string(text(tuva::Cast<Record>(record)));
        };
    }

    // Fetches the balloons for this user interface while the answer lives.
    std::shared_ptr<void> ShowFor(product_platform::UiSessionId ui) const;

private:
    class Screen;
    using Texts = std::map<tuva::SerId, std::function<std::string(const tuva::any_struct_t&)>>;

    Console& console_;
    Texts texts_;
};

}  // namespace host
