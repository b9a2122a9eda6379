// Messages between the older framework's objects.
#pragma once

#include <cstdint>
#include <variant>

namespace ost {

class Object;
class Serializable;

enum class MessageClass : std::uint32_t {
    Core = 0xA4094CA0,
    Schedules = 0x66A39C45,  // the message ID is the schedule's ID
    Profiles = 0xC5F5A72E,   // the data is a cProfile
    Product = 0x2937151D,
    Settings = 0x214EBCA6,
    Reports = 0x828F2F82,
    Network = 0xA3556212,
    Questions = 0x00130300,  // sent to clients; the message ID is the action's ID
};

enum class MessageId : std::uint32_t {};

// Core
inline constexpr MessageId kStart{0x384E7D1C};
inline constexpr MessageId kStartupFinished{0x75A544A4};
inline constexpr MessageId kStop{0xCDF441E7};
inline constexpr MessageId kRelease{0x3E82504E};
inline constexpr MessageId kGuiConnected{0x506E3AE5};     // the data is the client object
inline constexpr MessageId kGuiDisconnected{0x387E4B05};  // the same
// Profiles
inline constexpr MessageId kProfileStateChanged{0x1000};
inline constexpr MessageId kProfileCreated{0x1002};
inline constexpr MessageId kProfileDeleted{0x1003};
inline constexpr MessageId kProfileModified{0x1004};
inline constexpr MessageId kProfileSettingsChanged{0x1005};
inline constexpr MessageId kProfileMessage1009{0x1009};
// Product
inline constexpr MessageId kGoingToStop{0xCDE441E7};  // differs from kStop in one digit
inline constexpr MessageId kProductStateChanged{0xC1D5EFA5};
// Settings
inline constexpr MessageId kSettingsChanged{0};
// Reports
inline constexpr MessageId kFlushReports{0x6D649E90};

// A record or object of the sender. Receivers may change the record.
using MessageData = std::variant<std::monostate, Serializable*, Object*>;

struct Message {
    MessageClass messageClass{};
    MessageId id{};
    Object* object = nullptr;  // the object on which it was sent
    Object* context = nullptr;
    std::int64_t sendPoint = 0;
    MessageData data;

    // Returns null if the data isn't a record.
    Serializable* record() const {
        auto* const* held = std::get_if<Serializable*>(&data);
        return held ? *held : nullptr;
    }
};

}  // namespace ost
