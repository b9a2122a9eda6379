// Manages open prompts, and the command that waits at one of them. This command runs on its own thread, so
// that the console can accept the answer.
#pragma once

#include <condition_variable>
#include <optional>
#include <stop_token>
#include <thread>

#include "host/console/voice.h"
#include "host/process/package.h"

namespace host {

struct Prompt {
    std::uint32_t session;  // Windows session
    std::string text;
    std::string_view words;         // expected by "answer", declared like Command::words
    std::stop_token withdrawn;      // by the program that shows the prompt
    std::function<void()> abandon;  // withdraws the prompt before the product stops
};

class Prompts {
public:
    explicit Prompts(std::shared_ptr<Voice> voice) : voice_(std::move(voice)) {}

    // Waits for the answer. Returns nothing if the prompt was refused or withdrawn. Throws if called on the
    // console's thread.
    std::optional<std::vector<std::string>> Ask(const Prompt& prompt);

    // --- Only on the console's thread

    // Close the newest prompt, or return false if none is open. If the words don't match, Answer throws
    // instead.
    bool Answer(Arguments words) { return Close(words); }
    bool Refuse() { return Close(std::nullopt); }

    // Throws std::runtime_error while a command waits, or a prompt is open in the console's session.
    void StartCommand(std::function<bool()> command);
    // Waits until the command ends or opens a prompt. Returns false if it has failed.
    bool AwaitCommand();
    bool HasCommand() const { return command_.joinable(); }

    // Withdraws all prompts, and waits until the command has ended.
    void AbandonAll();

private:
    struct Open {
        const Prompt& prompt;
        const std::thread::id asker = std::this_thread::get_id();
        bool closed = false;
        std::optional<std::vector<std::string>> answer = {};
    };

    bool Close(std::optional<Arguments> words);
    Open* Newest(const std::function<bool(const Open&)>& matches = {}) const;  // requires the lock

    const std::shared_ptr<Voice> voice_;
    const std::thread::id console_ = std::this_thread::get_id();
    std::thread command_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::vector<Open*> open_;
    std::optional<bool> worked_;  // set when the command has ended
};

}  // namespace host
