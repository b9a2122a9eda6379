// Where the lines of the console come from and go to.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

namespace host {

// Make it before any thread: from then on Ctrl-C and SIGTERM end the input instead of the process. Amid a
// typed line, Ctrl-C only drops that.
class Terminal {
public:
    Terminal();
    ~Terminal();
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    bool isInteractive() const { return interactive_; }
    static void Interrupt();  // as a signal does; any thread
    bool IsInterrupted() const;
    // While no line is read, Ctrl-C is meant for the command that runs, and goes with it.
    bool HasCtrlC() const;
    void DropCtrlC();
    void Resume();  // takes Interrupt back, but no signal from outside
    // What the word that begins after this part of the line can be.
    using Completer = std::function<std::set<std::string>(std::string_view before)>;
    // Nothing at the end of the input, and once it is interrupted.
    std::optional<std::string> ReadLine(const Completer& complete);
    bool HasInput() const;  // of a script: there is more, or its end has come
    // Any thread:
    void Write(std::string_view line);
    void Complain(std::string_view line);

private:
    static int OnCtrlC(int count, int key);
    static char** CompleteWord(const char* word, int start, int end);
    int ReadByte();  // EOF at the end
    int ReadCharacter();
    std::optional<std::string> Edit();
    void WriteOver(std::ostream& stream, std::string_view line);

    static inline Terminal* editor_ = nullptr;  // the library's hooks take no argument
    const Completer* complete_ = nullptr;
    bool lineDropped_ = false;
    std::string begun_;  // of a script's line: the rest is read after a restart of the product

    const bool interactive_;
    const int signals_;
    const int overwritten_;  // readable when a line has taken the place of what is being typed
};

}  // namespace host
