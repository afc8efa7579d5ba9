// What pages are told. An event is declared once, beside the record that it carries, and the page's types are
// made from that:
//
//     namespace events {
//     inline constexpr Event<std::vector<ChatMessage>> messages_new{"messages:new"};
//     }
//     core.emit(events::messages_new, messages);
#pragma once

#include <type_traits>

#include "base/record.h"

namespace pexlo {

template <class Payload = void>
struct Event {
    std::string_view name;
};

// One window's page, or those of all.
class EventTarget {
public:
    virtual ~EventTarget() = default;

    // A page that does not listen is not told.
    void emit(const Event<>& event) { emit_json(event.name, "null"); }
    template <class Payload>
    void emit(const Event<Payload>& event, const std::type_identity_t<Payload>& payload)
    {
        emit_json(event.name, to_json(payload));
    }

private:
    virtual void emit_json(std::string_view event, std::string_view payload) = 0;
};

}
