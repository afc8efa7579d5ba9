/*
 * Turns UTF-8 text into a QString by its length, so the text needs no closing zero.
 */
#pragma once

#include <string_view>

#include <QString>

namespace pexlo {

inline QString qt_text(std::string_view text)
{
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

}
