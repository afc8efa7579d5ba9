// News that goes up: its owner emits, whoever cares listens. The teller knows no listener.
#pragma once

#include <concepts>
#include <functional>
#include <vector>

#include "base/guarded.h"

namespace pexlo {

// Listeners run on the emitting thread, in the order in which they came, and return at once: what takes time
// goes to Core::run. They stay for as long as the signal does.
template <class... News>
class Signal {
public:
    // A listener may do without the news.
    template <class Listener>
    void listen(Listener listener)
    {
        if constexpr (std::invocable<Listener&, News...>)
            listeners_.lock()->push_back(std::move(listener));
        else
            listeners_.lock()->push_back([listener = std::move(listener)](const auto&...) { listener(); });
    }

    void emit(News... news) const
    {
        for (const auto& listener : listeners_.copy())
            listener(news...);
    }

private:
    Guarded<std::vector<std::function<void(News...)>>> listeners_;
};

}
