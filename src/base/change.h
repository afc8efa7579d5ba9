// Some of a record's keys, as a page sends them to change the record that is kept.
#pragma once

#include "base/record.h"

namespace pexlo {

template <Record T>
class Change {
public:
    // What it does not name stays as it is.
    void operator()(T& record) const
    {
        Reading reading;
        read_over(reading, keys_, &record, T::record_type());
    }

private:
    friend struct Value<Change>;
    ParsedJson keys_ = ParsedJson::object();
};

template <class T>
struct Value<Change<T>> {
    static bool read(Reading& reading, const ParsedJson& from, Change<T>& to)
    {
        T tried;
        if (!read_over(reading, from, &tried, T::record_type()))
            return false;
        to.keys_ = from;
        return true;
    }
};

}
