// Where the lines of the console come from and go to.
#pragma once

#include <optional>
#include <string>

namespace host {

// Make it before any thread: from then on Ctrl-C and SIGTERM end the input instead of the process.
class Terminal {
public:
    Terminal();
    ~Terminal();
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    bool isInteractive() const { return interactive_; }
    static void Interrupt();  // as a signal does; any thread
    bool IsInterrupted() const;
    void Resume();  // takes Interrupt back, but no signal from outside
    // Nothing at the end of the input, and once it is interrupted.
    std::optional<std::string> ReadLine();
    void Write(std::string_view line);  // any thread

private:
    int ReadByte();  // EOF at the end
    int ReadCharacter();
    std::optional<std::string> Edit();

    const bool interactive_;
    const int signals_;
    const int overwritten_;  // readable when a line has taken the place of what is being typed
};

}  // namespace host
