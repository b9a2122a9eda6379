// The framework's exceptions, and functions that throw and convert them.
//
//   tuva::Check(service->Start());  // throws CheckResultFailedException if the call fails
//   tuva::Check(count > 0);         // throws CheckFailedException if the condition is false
//   if (Failed(TUVA_TRY(tracer, file->Close()))) ...  // traces a failure, and returns the result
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

// The value of an exception's property.
using any_value_t = std::variant<std::monostate, string8_t, string16_t, std::int32_t, std::uint32_t,
                                 std::int64_t, std::uint64_t>;

// Copies share their message, call stack, and properties.
class exception : public std::exception {
public:
    using Location = std::source_location;

    explicit exception(std::string_view message, Location where = Location::current());

    const char* what() const noexcept override;
    // Uses the property "tuva.result", or else "os.result". Returns 0x80000151 if both are missing.
    result_t GetResultCode() const noexcept;

    const any_value_t* FindProperty(std::string_view name) const;
    void SetProperty(std::string_view name, any_value_t value);  // replaces an existing value

    const char* file() const { return where_.file_name(); }
    int line() const { return static_cast<int>(where_.line()); }

protected:
    explicit exception(Location where) : where_(where) {}  // doesn't capture a call stack

private:
    struct Details;
    Details& details();

    Location where_;
    std::shared_ptr<Details> details_;
};

// An exception with a description, which operator<< extends.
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

// Preserves the exception's type: throw RuntimeError() << "Bad count " << count;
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
    // Returns text such as "Sending: 0x8000004c (Not found)".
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

// Traces `result` if it is a failure, and returns it.
result_t TraceFailure(ITracer* tracer, result_t result, const char* expression,
                      std::source_location where = std::source_location::current());

// For catch-all handlers: traces the current exception and its nested ones at level 300, and returns its
// result code.
result_t handle_current_exception(ITracer* tracer, const char* prefix = nullptr) noexcept;
result_t handle_current_exception(IServiceLocator* locator, const char* prefix = nullptr) noexcept;

// Converts exceptions to result codes, for interface functions. `action` returns a result_t or nothing.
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
