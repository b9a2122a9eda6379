/*
 * Lets a command wait for an answer while the console goes on reading lines. StartCommand runs the
 * command on a thread of its own; its call to Ask lists an Open from its stack and sleeps until
 * Close or a withdrawal. AwaitCommand gives control back when the command has ended or asks
 * something. The list and the result are shared under mutex_, and changed_ announces their
 * changes.
 */
#include "host/console/prompts.h"

#include "host/console/commands.h"
#include "host/process/require.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"

namespace host {
namespace {

std::uint32_t OwnSession() {
    return winapi::Machine::Current().accounts().Console();
}

std::string Expected(const Prompt& prompt) {
    return UsageOf({.name = "answer", .words = prompt.words});
}

}  // namespace

std::optional<std::vector<std::string>> Prompts::Ask(const Prompt& prompt) {
    Open open{prompt};
    // The console's own thread would wait here for an answer that only it can read.
    if (open.asker == console_)
        throw std::logic_error("a command that opens a prompt must be declared kMayPrompt");
    const std::string where =
        prompt.session == OwnSession() ? "" : " in session " + std::to_string(prompt.session);
    std::unique_lock lock(mutex_);
    open_.push_back(&open);
    // Print under the lock, so that a prompt is open exactly when the user can see it.
    voice_->Say("Prompt" + where + ": " + prompt.text + " (" + Expected(prompt) + ", or refuse).");
    changed_.notify_all();
    // Ends on a withdrawal too. The answer then stays empty, just as after a refusal.
    changed_.wait(lock, prompt.withdrawn, [&] { return open.closed; });
    // The list points into this stack frame, so the entry must go before the return.
    std::erase(open_, &open);
    return std::move(open.answer);
}

// Call with mutex_ held. Closed or withdrawn prompts may still be listed until their asker wakes,
// so they are skipped.
Prompts::Open* Prompts::Newest(const std::function<bool(const Open&)>& matches) const {
    for (auto each = open_.rbegin(); each != open_.rend(); ++each) {
        Open& open = **each;
        if (!open.closed && !open.prompt.withdrawn.stop_requested() && (!matches || matches(open)))
            return &open;
    }
    return nullptr;
}

bool Prompts::Close(std::optional<Arguments> words) {
    std::scoped_lock lock(mutex_);
    Open* const open = Newest();
    if (!open) return false;
    if (words) {
        // Checked before anything changes, so that a misfit leaves the prompt open for another
        // try.
        Require(Fits(open->prompt.words, *words), "this prompt expects: " + Expected(open->prompt));
        open->answer.emplace(words->begin(), words->end());
    }
    open->closed = true;
    changed_.notify_all();
    return true;
}

// While a prompt is open in this session, another command could block the console, which then couldn't accept
// the answer.
void Prompts::StartCommand(std::function<bool()> command) {
    const std::uint32_t session = OwnSession();
    std::scoped_lock lock(mutex_);
    Require(!HasCommand() && !Newest([&](const Open& open) { return open.prompt.session == session; }),
            "a prompt is open; use \"answer\" or \"refuse\" first");
    // The thread can't report its end before mutex_ is released, and by then command_ is assigned.
    command_ = std::thread([this, command = std::move(command)] {
        const bool worked = command();
        std::scoped_lock ended(mutex_);
        worked_ = worked;
        changed_.notify_all();
    });
}

bool Prompts::AwaitCommand() {
    if (!HasCommand()) return true;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] {
        return worked_.has_value() ||
               Newest([&](const Open& open) { return open.asker == command_.get_id(); });
    });
    if (!worked_.has_value()) return true;
    // This can't deadlock: the thread set worked_ under mutex_ and has released it for good.
    command_.join();
    return *std::exchange(worked_, std::nullopt);
}

void Prompts::AbandonAll() {
    for (;;) {
        AwaitCommand();
        std::unique_lock lock(mutex_);
        const Open* const open = Newest();
        if (!open && !HasCommand()) return;
        if (!open) continue;  // the command's prompt has just been withdrawn
        // Copied under the lock, because the Open dies when Ask returns. It is called unlocked, so
        // that it may close prompts itself.
        const auto abandon = open->prompt.abandon;
        lock.unlock();
        abandon();
    }
}

}  // namespace host
