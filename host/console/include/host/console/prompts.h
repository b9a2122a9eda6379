// The prompts that are open, and the command that waits at one of them. Such a command has a thread of its
// own, so that the console can take the answer.
#pragma once

#include <condition_variable>
#include <optional>
#include <stop_token>
#include <thread>

#include "host/console/voice.h"
#include "host/process/package.h"

namespace host {

struct Prompt {
    std::uint32_t session;  // of Windows
    std::string text;
    std::string_view words;         // what "answer" takes, declared as those of a command
    std::stop_token withdrawn;      // by the program that shows it
    std::function<void()> abandon;  // has it withdrawn: the product is about to stop
};

class Prompts {
public:
    explicit Prompts(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

    // Shows it and waits. Nothing when it was refused or withdrawn. Throws on the console's thread.
    std::optional<std::vector<std::string>> Ask(const Prompt& prompt);

    // --- On the console's thread

    // Of the newest prompt; false when none is open. Words that don't fit throw, and it stays.
    bool Answer(Arguments words) { return Close(words); }
    bool Refuse() { return Close(std::nullopt); }

    // Throws std::runtime_error while a prompt covers the console's desktop.
    void StartCommand(std::function<bool()> command);
    // Returns when it has ended, or waits at a prompt. False when it has ended and went wrong.
    bool AwaitCommand();
    bool HasCommand() const { return command_.joinable(); }

    // Afterwards no prompt is open and no command waits.
    void AbandonAll();

private:
    struct Open {
        const Prompt& prompt;
        const std::thread::id asker = std::this_thread::get_id();
        bool closed = false;
        std::optional<std::vector<std::string>> answer = {};
    };

    bool Close(std::optional<Arguments> words);
    Open* Newest(const std::function<bool(const Open&)>& matches = {}) const;  // under the lock

    const std::shared_ptr<Voice> voice_;
    const std::thread::id console_ = std::this_thread::get_id();
    std::thread command_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::vector<Open*> open_;
    std::optional<bool> worked_;  // once the command has ended
};

}  // namespace host
