// Reads and writes the lines of the console.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

namespace host {

// Create this before any thread. From then on, Ctrl-C and SIGTERM end the input instead of the process. If a
// line has been begun, Ctrl-C only drops it.
class Terminal {
public:
    Terminal();
    ~Terminal();
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    bool isInteractive() const { return interactive_; }
    static void Interrupt();  // has the effect of a signal; any thread
    bool IsInterrupted() const;
    // Returns whether Ctrl-C was pressed during a command. Drop it afterwards.
    bool HasCtrlC() const;
    void DropCtrlC();
    void Resume();  // undoes Interrupt, but no signal from outside
    // Returns the possible next words after this part of the line.
    using Completer = std::function<std::set<std::string>(std::string_view before)>;
    // Returns nothing at the end of the input, or if interrupted.
    std::optional<std::string> ReadLine(const Completer& complete);
    bool HasInput() const;  // only for scripts; also true at the end of the input
    // Any thread:
    void Write(std::string_view line);
    void Complain(std::string_view line);

private:
    static int OnCtrlC(int count, int key);
    static char** CompleteWord(const char* word, int start, int end);
    int ReadByte();  // EOF at the end of the input, or if interrupted
    int ReadCharacter();
    std::optional<std::string> Edit();
    void WriteOver(std::ostream& stream, std::string_view line);

    static inline Terminal* editor_ = nullptr;  // the library's hooks take no context
    const Completer* complete_ = nullptr;
    bool lineDropped_ = false;
    std::string begun_;  // unfinished line of a script, which may continue after a restart

    const bool interactive_;
    const int input_;
    const int signals_;
    const int overwritten_;  // readable after output has replaced the line being typed
};

}  // namespace host
