// Where the user interface shows the product's questions.
#pragma once

#include <functional>
#include <mutex>
#include <string>

#include "bl/notifications/questions.h"

namespace host {

// What the command "ask" asks.
struct PlainQuestion {
    tuva::string8_t text;
    tuva::string8_t answer;
    TUVA_RECORD(PlainQuestion, 0x51A7E0C3, text, answer)
};

// A question stays until it is answered, or the product revokes it or lets go of it.
class QuestionWindow final : public tuva::Implements<product_platform::IActionRequestResolver> {
public:
    explicit QuestionWindow(std::function<void(std::string_view line)> say) : say_(std::move(say)) {}

    tuva::result_t PushRequest(product_platform::UiSessionId, bool, std::uint32_t kind,
                               const product_platform::ActionRequest& request,
                               product_platform::IActionRequestCallback* callback,
                               tuva::InterfacePtr<product_platform::IActionRequest>& handle) override;

    // Of the oldest question. They throw std::runtime_error when none is shown. Only a PlainQuestion takes a
    // text; any other goes back as it came.
    void Answer(std::string_view text);
    void Refuse();

private:
    class Handle;
    struct Shown {
        const Handle* handle;
        tuva::any_struct_t payload;
        tuva::InterfacePtr<product_platform::IActionRequestCallback> callback;
    };

    Shown TakeOldest();
    void TakeDown(const Handle& handle);

    const std::function<void(std::string_view)> say_;
    std::mutex mutex_;
    std::vector<Shown> shown_;
};

}  // namespace host
