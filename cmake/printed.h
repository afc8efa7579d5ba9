// How a test that fails shows the program's own values: a record as its JSON, a Result as its value or its
// failure.
#pragma once

#include <expected>
#include <ostream>

#include <gmock/gmock.h>

namespace pexlo {

template <class T>
requires requires
{
    T::record_type();
}
void PrintTo(const T& record, std::ostream* out)
{
    *out << to_json(record);
}

template <class T>
requires requires(const T& failure)
{
    failure.text();
}
void PrintTo(const T& failure, std::ostream* out)
{
    *out << failure.text();
}

template <class T, class Failure>
void PrintTo(const std::expected<T, Failure>& result, std::ostream* out)
{
    if (!result)
        *out << "failed: " << testing::PrintToString(result.error());
    else if constexpr (std::is_void_v<T>)
        *out << "succeeded";
    else
        *out << testing::PrintToString(*result);
}

}
