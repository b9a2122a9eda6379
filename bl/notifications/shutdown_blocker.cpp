#include "bl/core/logic.h"
#include "bl/notifications/task_saving.h"
#include "winapi/system.h"

namespace bl::notifications {
namespace {

using namespace product_platform;

constexpr char16_t kReason[] = u"The product is being updated";  // shown by Windows

// Blocks the shutdown of Windows from the first Add to the last Remove.
class Blocks {
public:
    tuva::result_t Add() {
        std::scoped_lock lock(mutex_);
        if (count_ == 0 && !winapi::ShutdownBlockReasonCreate({}, kReason))
            return tuva::windows::ResultCodeFromLastError();
        ++count_;
        return tuva::sOk;
    }
    void Remove() {
        std::scoped_lock lock(mutex_);
        if (--count_ == 0) winapi::ShutdownBlockReasonDestroy({});
    }

private:
    std::mutex mutex_;
    int count_ = 0;
};

}  // namespace

class ShutdownBlocker final : public Logic<ShutdownBlocker, Serves<IShutdownBlocker>, WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId{0x308A1115};
    static constexpr char kName[] = "ShutdownBlocker";
    using Logic::Logic;

    tuva::result_t Block(tuva::InterfacePtr<tuva::IObject>& block, std::uint32_t) override {
        block.reset();
        return Guarded([&] {
            tuva::Check(blocks_->Add());
            block = tuva::Make<Blockage>(blocks_, GetWeakSelf());
        });
    }

private:
    // May outlive the logic.
    class Blockage final : public tuva::Implements<tuva::IObject> {
    public:
        Blockage(std::shared_ptr<Blocks> blocks, std::weak_ptr<LogicBase> logic)
            : blocks_(std::move(blocks)), logic_(std::move(logic)) {}
        ~Blockage() override {
            const auto logic = std::static_pointer_cast<ShutdownBlocker>(logic_.lock());
            const auto unblock = [blocks = blocks_] { blocks->Remove(); };
            if (!logic || logic->PushSequentialTask("ShutdownBlocker.Unblock", unblock) != tuva::sOk)
                unblock();
        }

    private:
        const std::shared_ptr<Blocks> blocks_;
        const std::weak_ptr<LogicBase> logic_;
    };

    const std::shared_ptr<Blocks> blocks_ = std::make_shared<Blocks>();
};

extern const LogicRegistryRecord kShutdownBlocker = LogicRegistryRecord::Of<ShutdownBlocker>();

}  // namespace bl::notifications
