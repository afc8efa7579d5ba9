// Messages between people, and the calls that are set up through them.
#pragma once

#include "base/event.h"
#include "records/games.h"

namespace pexlo {

struct ChatFile {
    std::string id, name, type;
    std::int64_t size = 0;
    // Independent of type: nothing here derives image from it.
    bool image = false, expired = false;
    RECORD(ChatFile, id, name, type, size, image, expired)
};

struct ChatMessage {
    std::string id;
    std::int64_t seq = 0;
    std::string with;
    bool mine = false;
    // A message made without a kind counts as text instead of having an empty kind.
    std::string kind = "TEXT";
    std::string body, at;
    std::vector<ChatFile> files;
    // Part of the message by value, so a copied message has its own card.
    std::optional<GameCard> game;
    std::optional<std::string> locked; // why a sealed message could not be opened
    bool plain = false;
    std::optional<std::string> replyTo;
    std::optional<std::string> reference; // under which the user sent it
    // A field missing from this list is unknown to the macro, even if it is declared above.
    RECORD(ChatMessage, id, seq, with, mine, DEFAULTED(kind), body, at, DEFAULTED(files), DEFAULTED(game),
           DEFAULTED(locked), DEFAULTED(plain), LEFT_OUT(replyTo), LEFT_OUT(reference))
};

// Filling the fields does not clean them; tidy() has to be called afterwards. It may shorten url
// to 2,000 characters but keeps it, while the optional fields can become none.
struct LinkPreview {
    std::string url;
    std::optional<std::string> siteName, title, description, image, color;
    RECORD(LinkPreview, url, DEFAULTED(siteName), DEFAULTED(title), DEFAULTED(description), DEFAULTED(image),
           DEFAULTED(color))

    // The page's author wrote these texts: shortens them, and drops a picture or a colour that is none.
    void tidy();
};

// Conversation and ChatSummary hold a person as `with`; CallToast and MessageToast repeat the same
// three fields directly, so a change here does not reach them.
struct ChatPerson {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    RECORD(ChatPerson, username, displayName, avatarUrl)
};

struct Conversation {
    ChatPerson with;
    std::vector<ChatMessage> items;
    // Both start as false, so a conversation that is not filled in offers neither older items nor
    // writing.
    bool more = false, canMessage = false;
    RECORD(Conversation, with, items, more, canMessage)
};

struct ChatSummary {
    ChatPerson with;
    // Not optional: a summary without a message would hold a blank one with an empty id.
    ChatMessage last;
    std::int64_t unread = 0;
    bool request = false;
    RECORD(ChatSummary, with, last, unread, DEFAULTED(request))
};

struct Inbox {
    std::vector<ChatSummary> items;
    // This unread stands beside the one in each summary, and the type does not keep them in step.
    // cursor and signalCursor are separate, so messages and call signals can advance
    // independently.
    std::int64_t unread = 0, cursor = 0, signalCursor = 0, requests = 0;
    RECORD(Inbox, items, unread, cursor, DEFAULTED(signalCursor), DEFAULTED(requests))
};

struct CallSignal {
    std::int64_t id = 0;
    std::string from, callId, kind;
    // Optional, so a signal without a payload differs from one whose payload is empty.
    std::optional<std::string> payload;
    RECORD(CallSignal, id, from, callId, kind, DEFAULTED(payload))
};

struct CallDrain {
    std::vector<CallSignal> signals;
    // Empty when there is no accepted call to tell of, so no separate flag is needed.
    std::optional<std::string> accepted; // the call's identifier
    RECORD(CallDrain, signals, accepted)
};

// Two streams in one answer, each with a cursor of its own; storing one cursor in place of the
// other would mix up their positions.
struct MessagePoll {
    std::vector<ChatMessage> items;
    std::int64_t cursor = 0;
    std::vector<CallSignal> signals;
    std::int64_t signalCursor = 0;
    std::vector<std::string> typing;
    RECORD(MessagePoll, items, cursor, DEFAULTED(signals), DEFAULTED(signalCursor), DEFAULTED(typing))
};

struct CommunityPoll {
    // Kept as raw JSON, so this type does not check the form of an event; whoever reads one must.
    std::vector<json> events;
    std::int64_t cursor = 0;
    bool reset = false;
    RECORD(CommunityPoll, DEFAULTED(events), cursor, DEFAULTED(reset))
};

struct CallToast {
    std::string callId, username, displayName;
    std::optional<std::string> avatarUrl;
    RECORD(CallToast, callId, username, displayName, avatarUrl)
};

struct CommunityPlace {
    std::string server, channel, place;
    RECORD(CommunityPlace, server, channel, place)
};

struct MessageToast {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    std::string text;
    // Set for a message from a place in a community; without it the toast has just the person.
    std::optional<CommunityPlace> community;
    RECORD(MessageToast, username, displayName, avatarUrl, text, LEFT_OUT(community))
};

// A file that the user picked or dropped: the page knows it by its token only.
struct PickedFile {
    std::string token, name;
    std::uint64_t size = 0;
    RECORD(PickedFile, token, name, size)
};

struct PickedImage {
    std::string token, name, preview;
    RECORD(PickedImage, token, name, preview)
};

struct Gif {
    std::string id, title;
    // 0 stands for a size that was not given, so check before dividing by either.
    std::uint32_t width = 0, height = 0;
    RECORD(Gif, DEFAULTED(id), DEFAULTED(title), DEFAULTED(width), DEFAULTED(height))
};

struct Gifs {
    // Tells a search that found nothing (true, no items) from GIFs that are not to be had (false).
    bool available = false;
    std::vector<Gif> items;
    RECORD(Gifs, DEFAULTED(available), DEFAULTED(items))
};

struct CallActive {
    bool active = false;
    std::string username;
    RECORD(CallActive, active, username)
};

// Like CommunityPoll, but without the cursor: the page gets the events and not the position in the
// stream.
struct CommunityNews {
    std::vector<json> events;
    bool reset = false; // the page reads everything anew
    RECORD(CommunityNews, events, reset)
};

struct CommunityTarget {
    std::string channel, server;
    RECORD(CommunityTarget, channel, server)
};

struct CommunityInvitation {
    std::string code;
    RECORD(CommunityInvitation, code)
};

namespace events {
// The type in the brackets is what a listener receives, so sender and listener must agree on it;
// Event<> brings nothing but the fact.
inline constexpr Event<std::vector<ChatMessage>> messages_new{"messages:new"};
inline constexpr Event<> messages_changed{"messages:changed"};
inline constexpr Event<> messages_missed{"messages:missed"};
inline constexpr Event<std::vector<std::string>> messages_unreadable{"messages:unreadable"};
inline constexpr Event<std::vector<std::string>> messages_typing{"messages:typing"};
inline constexpr Event<> message_toast_update{"message-toast:update"};
// Dragging and dropping are separate events: this one brings a flag, and the files themselves come
// with chat_dropped.
inline constexpr Event<bool> chat_drag{"chat:drag"};
inline constexpr Event<std::vector<PickedFile>> chat_dropped{"chat:dropped"};
inline constexpr Event<bool> community_drag{"community:drag"};
inline constexpr Event<std::vector<PickedFile>> community_dropped{"community:dropped"};
inline constexpr Event<CommunityNews> community_events{"community:events"};
inline constexpr Event<CommunityTarget> community_open{"community:open"};
inline constexpr Event<CommunityInvitation> community_invite{"community:invite"};
// This and the next three bring one string, whereas call_signal and call_active bring whole
// records.
inline constexpr Event<std::string> call_wanted{"call:wanted"};
inline constexpr Event<std::string> call_accepted{"call:accepted"};
inline constexpr Event<std::string> call_declined{"call:declined"};
inline constexpr Event<std::string> call_ringing_ended{"call:ringing-ended"};
inline constexpr Event<CallSignal> call_signal{"call:signal"};
inline constexpr Event<CallActive> call_active{"call:active"};
}

}
