#include "terminal.h"

#include <editline/readline.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <cwchar>
#include <iostream>
#include <memory>
#include <system_error>

namespace host {
namespace {

constexpr int kOwnSignal = SIGUSR1;
constexpr char kClearLine[] = "\r\x1b[K";

// Nobody reads the descriptor: it is readable while a signal is pending.
int WatchSignals() {
    std::signal(SIGPIPE, SIG_IGN);  // a reader that has left must not keep the product from its stop
    std::signal(SIGXFSZ, SIG_IGN);  // a limit on the size of files is a full disk like any other
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP, kOwnSignal}) sigaddset(&set, signal);
    pthread_sigmask(SIG_BLOCK, &set, nullptr);  // all later threads, too
    const int descriptor = signalfd(-1, &set, SFD_CLOEXEC);
    if (descriptor < 0) throw std::system_error(errno, std::generic_category(), "signalfd");
    return descriptor;
}

}  // namespace

Terminal::Terminal()
    : interactive_(isatty(STDIN_FILENO) && isatty(STDOUT_FILENO)),
      signals_(WatchSignals()),
      overwritten_(eventfd(0, EFD_CLOEXEC)) {}

Terminal::~Terminal() {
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

void Terminal::Resume() {
    sigset_t own;
    sigemptyset(&own);
    sigaddset(&own, kOwnSignal);
    constexpr timespec kAtOnce{};
    sigtimedwait(&own, nullptr, &kAtOnce);
}

int Terminal::ReadByte() {
    for (;;) {
        pollfd sources[] = {{signals_, POLLIN}, {overwritten_, POLLIN}, {STDIN_FILENO, POLLIN}};
        if ((poll(sources, std::size(sources), -1) < 0 && errno != EINTR) || sources[0].revents) return EOF;
        if (eventfd_t lines; sources[1].revents && eventfd_read(overwritten_, &lines) == 0) {
            std::cout << kClearLine << std::flush;
            rl_forced_update_display();
        }
        if (unsigned char byte; sources[2].revents) return read(STDIN_FILENO, &byte, 1) == 1 ? byte : EOF;
    }
}

int Terminal::ReadCharacter() {
    std::mbstate_t state{};
    for (int next; (next = ReadByte()) != EOF;) {
        const char byte = static_cast<char>(next);
        wchar_t character;
        const auto length = static_cast<std::ptrdiff_t>(std::mbrtowc(&character, &byte, 1, &state));
        if (length >= 0) return character;
        if (length == -1) state = {};  // no character at all
    }
    return EOF;
}

std::optional<std::string> Terminal::Edit() {
    static Terminal* reader;  // the library's hook takes no argument
    reader = this;
    rl_getc_function = [](FILE*) { return reader->ReadCharacter(); };
    rl_catch_signals = 0;
    // The user's character set holds while a line is typed, not for the product.
    static const locale_t users = newlocale(LC_CTYPE_MASK, "", nullptr);
    const locale_t before = uselocale(users);
    const std::unique_ptr<char, decltype(&std::free)> typed(readline("> "), &std::free);
    const bool entered = typed && !IsInterrupted();
    if (entered && *typed) add_history(typed.get());
    uselocale(before);
    if (!entered) return std::nullopt;
    return typed.get();
}

std::optional<std::string> Terminal::ReadLine() {
    if (interactive_) return Edit();
    std::string line;
    for (int byte; (byte = ReadByte()) != EOF; line += static_cast<char>(byte))
        if (byte == '\n') return line;
    if (line.empty() || IsInterrupted()) return std::nullopt;
    return line;
}

void Terminal::Write(std::string_view line) {
    std::cout << (interactive_ ? kClearLine : "") + std::string(line) + "\n" << std::flush;
    if (interactive_) eventfd_write(overwritten_, 1);
}

}  // namespace host
