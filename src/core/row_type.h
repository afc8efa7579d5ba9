// How a row of commands.tsv names a type: "string", "integer", "list of GameCard", "TotpCode or null".
#pragma once

#include <memory>
#include <string>

#include "base/change.h"
#include "base/record.h"
#include "base/result.h"

namespace pexlo {

// Declaring it is enough, since only the type of a shared_ptr to it is compared.
class Channel;

// The order of the branches matters: bool is an integral type too, so it must be asked for before
// "integer". Only the chosen branch is compiled, so a type needs a default value only if it
// reaches the last one.
template <class T>
struct RowType {
    static std::string name()
    {
        if constexpr (std::is_void_v<T>)
            return "null";
        else if constexpr (std::is_same_v<T, bool>)
            return "boolean";
        else if constexpr (std::is_integral_v<T>)
            return "integer";
        else if constexpr (std::is_floating_point_v<T>)
            return "number";
        else if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, Secret>)
            return "string";
        else if constexpr (std::is_same_v<T, json>)
            return "any JSON";
        else if constexpr (std::is_same_v<T, std::shared_ptr<Channel>>)
            return "channel";
        else if constexpr (requires { typename T::WrittenFrom; }) // JSON already
            return RowType<typename T::WrittenFrom>::name();
        else if constexpr (Record<T>)
            return std::string(T::record_type().name);
        else
            return std::string(name_of_type(T{}));
    }
};

template <class T>
std::string row_type()
{
    return RowType<T>::name();
}

// A failure is no part of the name: a Result of bool is simply "boolean".
template <class T>
struct RowType<Result<T>> : RowType<T> {};

// The wrappers build on the name of what they hold, so an optional vector of strings becomes "list
// of string or null".
template <class T>
struct RowType<std::optional<T>> {
    static std::string name() { return row_type<T>() + " or null"; }
};

template <class T>
struct RowType<std::vector<T>> {
    static std::string name() { return "list of " + row_type<T>(); }
};

// Two equal elements are written like a pair: an array of two integers is "[integer, integer]".
template <class T>
struct RowType<std::array<T, 2>> : RowType<std::pair<T, T>> {};

template <class First, class Second>
struct RowType<std::pair<First, Second>> {
    static std::string name() { return "[" + row_type<First>() + ", " + row_type<Second>() + "]"; }
};

template <class T>
struct RowType<Change<T>> {
    static std::string name() { return "some of " + row_type<T>(); }
};

}
