// Failures are values: a Result<T> holds a T or an Error, TRY unwraps it or returns the Error.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <utility>

namespace pexlo {

// What went wrong, in the form in which the page hears of it.
class Error {
public:
    enum class Kind {
        Said,     // a whole sentence for the user
        Rejected, // refused, with an HTTP status: by the service or by the program itself
        Offline,  // the service could not be reached
        Unpaired, // the service no longer accepts this PC's session
        Word,     // a short word that one command agreed on with its page
    };

    Error(Kind kind, int status, std::string message)
        : kind_(kind), status_(status), message_(std::move(message))
    {}

    Kind kind() const { return kind_; }
    int status() const { return status_; }
    const std::string& message() const { return message_; }

    // "said:A sentence.", "rejected:404", "offline", "unpaired" or the word itself.
    std::string text() const;

    bool operator==(const Error&) const = default;

private:
    Kind kind_;
    int status_;
    std::string message_;
};

template <class T = void>
using Result = std::expected<T, Error>;

// Each converts to a Result of any type: `return rejected(404);`
std::unexpected<Error> said(std::string_view sentence);
std::unexpected<Error> rejected(int status);
std::unexpected<Error> offline();
std::unexpected<Error> unpaired();
std::unexpected<Error> word(std::string_view text);

// For TRY, whose value may be ignored: the library's own operator forbids that.
template <class Succeeded>
constexpr decltype(auto) take_value(Succeeded& result)
{
    return *std::move(result);
}

}

// The value of a Result, or out of the function with its Error.
#define TRY(expression)                                                                                      \
    __extension__({                                                                                          \
        auto&& try_result_ = (expression);                                                                   \
        if (!try_result_) [[unlikely]]                                                                       \
            return std::unexpected(std::move(try_result_).error());                                          \
        ::pexlo::take_value(try_result_);                                                                    \
    })
