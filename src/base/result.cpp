/*
 * Builds each kind of Error and turns it into the single string that the page gets, where a prefix
 * or fixed word tells the kinds apart.
 */
#include "base/result.h"

namespace pexlo {

std::string Error::text() const
{
    switch (kind_) {
    case Kind::Said:
        return "said:" + message_;
    case Kind::Rejected:
        return "rejected:" + std::to_string(status_);
    case Kind::Offline:
        return "offline";
    case Kind::Unpaired:
        return "unpaired";
    case Kind::Word:
        return message_;
    }
    // Reached only if kind_ holds none of the enumerators, since each case above returns.
    return message_;
}

std::unexpected<Error> said(std::string_view sentence)
{
    // The status 0 is mere filling, as text() uses the status for Rejected alone.
    return std::unexpected(Error(Error::Kind::Said, 0, std::string(sentence)));
}

std::unexpected<Error> rejected(int status)
{
    return std::unexpected(Error(Error::Kind::Rejected, status, ""));
}

std::unexpected<Error> offline()
{
    return std::unexpected(Error(Error::Kind::Offline, 0, ""));
}

std::unexpected<Error> unpaired()
{
    return std::unexpected(Error(Error::Kind::Unpaired, 0, ""));
}

std::unexpected<Error> word(std::string_view text)
{
    return std::unexpected(Error(Error::Kind::Word, 0, std::string(text)));
}

}
