#pragma once

#include <string_view>

namespace pexlo {

// The system's own notifications, for what must be seen while no window of the program can show it.
class Notifier {
public:
    virtual ~Notifier() = default;
    virtual void notify(std::string_view title, std::string_view text) = 0;
};

}
