// Lines for whoever looks into a problem: never a password, a key, a token or an address that carries one.
#pragma once

#include <string_view>

#include <fmt/format.h>

namespace pexlo {

void write_log_line(std::string_view level, std::string_view message);

template <class... Values>
void log_info(fmt::format_string<Values...> format, Values&&... values)
{
    write_log_line("info", fmt::format(format, std::forward<Values>(values)...));
}

template <class... Values>
void log_warning(fmt::format_string<Values...> format, Values&&... values)
{
    write_log_line("warning", fmt::format(format, std::forward<Values>(values)...));
}

}
