// The framework's exceptions, and the checks that throw them.
//
//   tuva::Check(service->Start());        a failure throws CheckResultFailedException
//   tuva::Check(count > 0);               a false condition throws CheckFailedException
//   if (Failed(TUVA_TRY(tracer, file->Close()))) ...    a failure is traced, and answered
#pragma once

#include <concepts>
#include <exception>
#include <memory>
#include <source_location>
#include <variant>
#include <vector>

#include "tuva/string.h"
#include "tuva/trace.h"

namespace tuva {

struct IServiceLocator;

// A value that says its own type, by the framework's codes.
using any_value_t = std::variant<std::monostate, string8_t, string16_t, std::int32_t, std::uint32_t,
                                 std::int64_t, std::uint64_t>;

// Copies share message, call stack and properties.
class exception : public std::exception {
public:
    using Location = std::source_location;

    explicit exception(std::string_view message, Location where = Location::current());

    const char* what() const noexcept override;
    // From the property "tuva.result", else from "os.result"; 0x80000151 without them.
    result_t GetResultCode() const noexcept;

    const any_value_t* FindProperty(std::string_view name) const;
    void SetProperty(std::string_view name, any_value_t value);  // replaces one of the same name

    const char* file() const { return where_.file_name(); }
    int line() const { return static_cast<int>(where_.line()); }

protected:
    explicit exception(Location where) : where_(where) {}  // captures no call stack

private:
    struct Details;
    Details& details();

    Location where_;
    std::shared_ptr<Details> details_;
};

// With a description, to which operator<< appends while the exception is being built.
class Exception : public exception {
public:
    explicit Exception(Location where = Location::current()) : exception(where) {}
    explicit Exception(string16_t description, Location where = Location::current())
        : exception(where), description_(std::move(description)) {}

    virtual string16_t GetDescription() const { return description_; }
    string16_t& description() { return description_; }

protected:
    Exception(std::string_view message, Location where) : exception(message, where) {}

    string16_t description_;
};

void AppendDescription(Exception& exception, std::string_view text);
void AppendDescription(Exception& exception, std::u16string_view text);
void AppendDescription(Exception& exception, std::uint64_t number);

// Keeps the type of what is thrown: throw RuntimeError() << "Bad count " << count;
template <class E, class Text>
    requires std::derived_from<std::remove_cvref_t<E>, Exception>
E&& operator<<(E&& exception, const Text& text) {
    AppendDescription(exception, text);
    return std::forward<E>(exception);
}

class ResultCodeException : public Exception {
public:
    explicit ResultCodeException(result_t result, string16_t description = {},
                                 Location where = Location::current());
    // The description, then the code with its text: "Sending: 0x8000004c (Not found)".
    string16_t GetDescription() const override;

protected:
    ResultCodeException(std::string_view message, result_t result, Location where);
};

class CheckResultFailedException : public ResultCodeException {
public:
    explicit CheckResultFailedException(result_t result, Location where = Location::current())
        : CheckResultFailedException("Expression failed", result, where) {}
    CheckResultFailedException(std::string_view message, result_t result,
                               Location where = Location::current())
        : ResultCodeException(message, result, where) {}
};

class CheckFailedException : public Exception {
public:
    explicit CheckFailedException(Location where = Location::current()) : Exception(where) {}
    explicit CheckFailedException(std::string_view message, Location where = Location::current())
        : Exception(message, where) {}
};

class SystemException : public ResultCodeException {
public:
    using ResultCodeException::ResultCodeException;
};

class InvalidArgumentException : public ResultCodeException {
public:
    explicit InvalidArgumentException(string16_t description = {}, Location where = Location::current())
        : ResultCodeException(eInvalidArgument, std::move(description), where) {}
};

class InvalidResultException : public ResultCodeException {
public:
    using ResultCodeException::ResultCodeException;
};

class RuntimeError : public Exception {
public:
    using Exception::Exception;
};

class GetInterfaceException : public exception {
public:
    GetInterfaceException(InterfaceId iid, std::uint32_t serviceKey, result_t result,
                          Location where = Location::current());
};

class BadQueryInterfaceException : public exception {
public:
    explicit BadQueryInterfaceException(InterfaceId iid, Location where = Location::current());
};

class CreateInstanceException : public exception {
public:
    using exception::exception;
};

inline void Check(result_t result, std::source_location where = std::source_location::current()) {
    if (Failed(result)) [[unlikely]]
        throw CheckResultFailedException(result, where);
}
template <std::same_as<bool> Condition>
void Check(Condition condition, std::source_location where = std::source_location::current()) {
    if (!condition) [[unlikely]]
        throw CheckFailedException(where);
}

// Traces a failure of a checked call and answers its result.
result_t TraceFailure(ITracer* tracer, result_t result, const char* expression,
                      std::source_location where = std::source_location::current());

// For catch-all handlers: traces the current exception with those nested in it at level 300, and answers its
// result code. Never throws.
result_t handle_current_exception(ITracer* tracer, const char* prefix = nullptr) noexcept;
result_t handle_current_exception(IServiceLocator* locator, const char* prefix = nullptr) noexcept;

// The step from exceptions to result codes, at the border of an interface. `action` answers a result or
// nothing.
template <class Action>
result_t Guarded(ITracer* tracer, Action&& action, const char* prefix = nullptr) noexcept {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Action>>) {
            action();
            return sOk;
        } else {
            return action();
        }
    } catch (...) {
        return handle_current_exception(tracer, prefix);
    }
}

}  // namespace tuva

#define TUVA_TRY(tracer, expression) ::tuva::TraceFailure((tracer), (expression), #expression)
