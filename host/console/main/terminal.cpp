#include "terminal.h"

#include <editline/readline.h>
#include <fcntl.h>
#include <langinfo.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <iostream>
#include <memory>
#include <system_error>
#include <utility>

namespace host {
namespace {

constexpr int kOwnSignal = SIGUSR1;
constexpr char kClearLine[] = "\r\x1b[K";
constexpr char kCtrlC = 3;

// Returns whether a signal was pending, and removes it.
bool TakeSignal(int signal) {
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, signal);
    constexpr timespec kAtOnce{};
    return sigtimedwait(&set, nullptr, &kAtOnce) == signal;
}

// Returns UTF-8 if the environment specifies no character set, because terminals send it anyway.
locale_t UsersCharacters() {
    const locale_t own = newlocale(LC_CTYPE_MASK, "", nullptr);
    if (own && nl_langinfo_l(CODESET, own) != std::string_view("ANSI_X3.4-1968")) return own;
    const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (own && utf8) freelocale(own);
    return utf8 ? utf8 : own;
}

// Returns a descriptor that is readable while a signal is pending. Never read from it.
int WatchSignals() {
    std::signal(SIGPIPE, SIG_IGN);  // a closed output must not prevent a normal stop
    std::signal(SIGXFSZ, SIG_IGN);  // treat a limit on file sizes like a full disk
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP, kOwnSignal}) sigaddset(&set, signal);
    pthread_sigmask(SIG_BLOCK, &set, nullptr);  // inherited by all later threads
    const int descriptor = signalfd(-1, &set, SFD_CLOEXEC);
    if (descriptor < 0) throw std::system_error(errno, std::generic_category(), "signalfd");
    return descriptor;
}

// Ctrl-C drops unread input, even between `poll` and `read`, so `read` must not wait. Opens the terminal
// again, because other programs share the mode of standard input. That can fail, for example after `su`.
int OpenInput(bool interactive) {
    const int own = interactive ? open("/proc/self/fd/0", O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC) : -1;
    return own < 0 ? STDIN_FILENO : own;
}

}  // namespace

Terminal::Terminal()
    : interactive_(isatty(STDIN_FILENO) && isatty(STDOUT_FILENO)),
      input_(OpenInput(interactive_)),
      signals_(WatchSignals()),
      overwritten_(eventfd(0, EFD_CLOEXEC)) {}

Terminal::~Terminal() {
    if (input_ != STDIN_FILENO) close(input_);
    close(signals_);
    close(overwritten_);
}

void Terminal::Interrupt() {
    kill(getpid(), kOwnSignal);
}

bool Terminal::IsInterrupted() const {
    pollfd signal{signals_, POLLIN};
    return poll(&signal, 1, 0) > 0;
}

bool Terminal::HasCtrlC() const {
    sigset_t pending;
    return sigpending(&pending) == 0 && sigismember(&pending, SIGINT) == 1;
}

void Terminal::DropCtrlC() {
    if (TakeSignal(SIGINT)) std::cout << kClearLine << std::flush;  // the terminal has printed "^C"
}

void Terminal::Resume() {
    TakeSignal(kOwnSignal);
}

int Terminal::ReadByte() {
    for (;;) {
        pollfd sources[] = {{signals_, POLLIN}, {overwritten_, POLLIN}, {input_, POLLIN}};
        if (poll(sources, std::size(sources), -1) < 0 && errno != EINTR) return EOF;
        if (sources[0].revents) return interactive_ && TakeSignal(SIGINT) ? kCtrlC : EOF;
        if (eventfd_t lines; sources[1].revents && eventfd_read(overwritten_, &lines) == 0) {
            std::cout << kClearLine << std::flush;
            rl_forced_update_display();
        }
        if (!sources[2].revents) continue;
        unsigned char byte;
        if (const ssize_t count = read(input_, &byte, 1); count >= 0 || errno != EAGAIN)
            return count == 1 ? byte : EOF;
    }
}

int Terminal::ReadCharacter() {
    std::mbstate_t state{};
    for (int next; (next = ReadByte()) != EOF;) {
        const char byte = static_cast<char>(next);
        wchar_t character;
        const auto length = static_cast<std::ptrdiff_t>(std::mbrtowc(&character, &byte, 1, &state));
        if (length >= 0) return character;
        if (length == -1) state = {};  // not a valid character
    }
    return EOF;
}

// Only functions that the library calls can access the text typed so far.
int Terminal::OnCtrlC(int, int) {
    editor_->lineDropped_ = rl_end > 0;
    if (!editor_->lineDropped_) kill(getpid(), SIGINT);  // on an empty line, Ctrl-C stops the program
    return rl_done = 1;
}

char** Terminal::CompleteWord(const char* word, int start, int) {
    static std::set<std::string> found;
    static std::set<std::string>::iterator next;
    rl_attempted_completion_over = 1;  // don't offer files
    found = (*editor_->complete_)(std::string_view(rl_line_buffer, start));
    std::erase_if(found, [&](const std::string& other) { return !other.starts_with(word); });
    next = found.begin();
    return rl_completion_matches(
        word, [](const char*, int) { return next == found.end() ? nullptr : strdup((next++)->c_str()); });
}

std::optional<std::string> Terminal::Edit() {
    // Use the user's character set only while a line is typed, not for the product.
    static const locale_t users = UsersCharacters();
    const locale_t before = uselocale(users);
    if (!std::exchange(editor_, this)) {
        rl_getc_function = [](FILE*) { return editor_->ReadCharacter(); };
        rl_catch_signals = 0;
        rl_attempted_completion_function = CompleteWord;
        rl_initialize();
        rl_add_defun("drop-line", OnCtrlC, kCtrlC);
    }
    const std::unique_ptr<char, decltype(&std::free)> typed(readline("> "), &std::free);
    const bool entered = typed && !IsInterrupted();
    if (entered && *typed) add_history(typed.get());
    uselocale(before);
    if (std::exchange(lineDropped_, false)) {
        std::cout << "\x1b[K^C\n";  // clears the text after the cursor
        return "";
    }
    if (!typed) std::cout << "\n";  // the shell continues on a new line
    if (!entered) return std::nullopt;
    return typed.get();
}

std::optional<std::string> Terminal::ReadLine(const Completer& complete) {
    complete_ = &complete;
    if (interactive_) return Edit();
    for (int byte; (byte = ReadByte()) != EOF; begun_ += static_cast<char>(byte))
        if (byte == '\n') return std::exchange(begun_, {});
    if (begun_.empty() || IsInterrupted()) return std::nullopt;
    return std::exchange(begun_, {});
}

bool Terminal::HasInput() const {
    pollfd input{STDIN_FILENO, POLLIN};
    return !interactive_ && poll(&input, 1, 0) > 0;
}

void Terminal::Write(std::string_view line) {
    WriteOver(std::cout, line);
}

void Terminal::Complain(std::string_view line) {
    WriteOver(std::cerr, line);
}

void Terminal::WriteOver(std::ostream& stream, std::string_view line) {
    const bool isOnScreen = interactive_ && (&stream == &std::cout || isatty(STDERR_FILENO));
    stream << (isOnScreen ? kClearLine : "") + std::string(line) + "\n" << std::flush;
    if (isOnScreen) eventfd_write(overwritten_, 1);
}

}  // namespace host
