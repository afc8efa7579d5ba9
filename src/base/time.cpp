/*
 * Converts between unix seconds and RFC 3339 texts with a calendar of its own. Both directions go
 * through a day number counted from 1970: date_of_day turns it into a date, and day_of_date turns
 * a date into it. The parser uses the two together to find days that do not exist. Its helpers
 * digits and skip take characters off the front of a view, so their calls must follow the order of
 * the text.
 */
#include "base/time.h"

#include <chrono>
#include <cstdio>

namespace pexlo {

namespace {

// std::chrono's years end at 32767, so the calendar is counted here, in eras of 400 years that begin in
// March.
constexpr std::int64_t days_per_era = 146097;
constexpr std::int64_t first_day_of_1970 = 719468; // counted from 0000-03-01

struct Date {
    std::int64_t year;
    int month, day;
};

// Counts years from March, so that a leap day is the last day of its year. Day 0 becomes 719468,
// which is day 135080 of era 4, year 369 of that era and day 306 of that year. That is month 10
// from March, so January, and the date is 1970-01-01.
Date date_of_day(std::int64_t day)
{
    day += first_day_of_1970;
    // Division rounds towards zero; the shift makes it round down, so that day -1 falls into era
    // -1 and day_of_era is never negative.
    auto era = (day >= 0 ? day : day - (days_per_era - 1)) / days_per_era;
    auto day_of_era = day - era * days_per_era;
    // Takes the leap days out before dividing by 365: one in four years, but none at the ends of
    // the first three centuries, and the era's own last day.
    auto year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36524 - day_of_era / 146096) / 365;
    auto day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
    // From March on, five months in a row have 153 days together, which these whole-number
    // formulas follow without a table.
    auto month_from_march = (5 * day_of_year + 2) / 153;
    auto day_of_month = static_cast<int>(day_of_year - (153 * month_from_march + 2) / 5 + 1);
    auto month = static_cast<int>(month_from_march < 10 ? month_from_march + 3 : month_from_march - 9);
    return {year_of_era + era * 400 + (month <= 2 ? 1 : 0), month, day_of_month};
}

// Does not check the day: one beyond the end of its month counts on into the next, which
// parse_rfc3339_secs relies on.
std::int64_t day_of_date(Date date)
{
    auto year = date.year - (date.month <= 2 ? 1 : 0);
    auto era = (year >= 0 ? year : year - 399) / 400;
    auto year_of_era = year - era * 400;
    auto day_of_year = (153 * (date.month > 2 ? date.month - 3 : date.month + 9) + 2) / 5 + date.day - 1;
    auto day_of_era = year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year;
    return era * days_per_era + day_of_era - first_day_of_1970;
}

// Reads a fixed number of digits and steps behind them.
std::optional<int> digits(std::string_view& text, std::size_t count)
{
    // On failure the view stays as it was, so a caller may try something else at the same place.
    if (text.size() < count)
        return std::nullopt;
    int value = 0;
    for (std::size_t i = 0; i < count; ++i) {
        if (text[i] < '0' || text[i] > '9')
            return std::nullopt;
        value = value * 10 + (text[i] - '0');
    }
    text.remove_prefix(count);
    return value;
}

bool skip(std::string_view& text, std::string_view one_of)
{
    if (text.empty() || one_of.find(text[0]) == one_of.npos)
        return false;
    text.remove_prefix(1);
    return true;
}

}

std::string unix_to_rfc3339_utc(std::int64_t seconds)
{
    constexpr std::int64_t seconds_per_day = 86400;
    auto day = seconds / seconds_per_day;
    auto second = seconds % seconds_per_day;
    // The remainder of a negative time is negative: -1 gives day 0 and second -1, which become day
    // -1 and second 86399.
    if (second < 0) {
        second += seconds_per_day;
        --day;
    }
    // Far outside, the date itself would not be computed without overflow.
    if (day < -100'000'000 || day > 100'000'000)
        return "";
    auto date = date_of_day(day);
    if (date.year < -262144 || date.year > 262143)
        return "";
    char text[48];
    // Other years carry a sign, which counts towards the width of five: year -1 is written
    // "-0001".
    const char* format = date.year >= 0 && date.year <= 9999 ? "%04lld-%02d-%02dT%02d:%02d:%02dZ"
                                                             : "%+05lld-%02d-%02dT%02d:%02d:%02dZ";
    auto second_of_day = static_cast<int>(second);
    std::snprintf(text, sizeof text, format, static_cast<long long>(date.year), date.month, date.day,
                  second_of_day / 3600, second_of_day / 60 % 60, second_of_day % 60);
    return text;
}

std::optional<std::int64_t> parse_rfc3339_secs(std::string_view text)
{
    auto year = digits(text, 4);
    if (!year || !skip(text, "-"))
        return std::nullopt;
    auto month = digits(text, 2);
    if (!month || !skip(text, "-"))
        return std::nullopt;
    auto day = digits(text, 2);
    if (!day || !skip(text, "Tt "))
        return std::nullopt;
    auto hour = digits(text, 2);
    if (!hour || !skip(text, ":"))
        return std::nullopt;
    auto minute = digits(text, 2);
    if (!minute || !skip(text, ":"))
        return std::nullopt;
    auto second = digits(text, 2);
    if (!second)
        return std::nullopt;
    if (skip(text, ".")) {
        if (!digits(text, 1))
            return std::nullopt;
        // Stops at the first character that is not a digit, and leaves it for the offset.
        while (digits(text, 1)) {
        }
    }
    std::int64_t offset = 0;
    if (!skip(text, "Zz")) {
        // Must be read before skip takes the sign away.
        bool west = text.starts_with('-');
        if (!skip(text, "+-"))
            return std::nullopt;
        auto hours = digits(text, 2);
        if (!hours || !skip(text, ":"))
            return std::nullopt;
        auto minutes = digits(text, 2);
        if (!minutes || *hours > 23 || *minutes > 59)
            return std::nullopt;
        offset = (*hours * 3600 + *minutes * 60) * (west ? -1 : 1);
    }
    // 60 is a leap second: it counts as the second after it.
    if (!text.empty() || *hour > 23 || *minute > 59 || *second > 60)
        return std::nullopt;
    Date date{*year, *month, *day};
    if (*month < 1 || *month > 12 || *day < 1)
        return std::nullopt;
    auto day_number = day_of_date(date);
    // 30 February 1970 comes back as 2 March, so month and day differ.
    auto same = date_of_day(day_number);
    if (same.month != *month || same.day != *day) // such as 30 February
        return std::nullopt;
    // An offset to the east is ahead of UTC and is subtracted: 01:00:00+01:00 on the first day of
    // 1970 gives 0.
    return day_number * 86400 + *hour * 3600 + *minute * 60 + *second - offset;
}

std::int64_t now_unix_secs()
{
    auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::floor<std::chrono::seconds>(now).count();
}

}
