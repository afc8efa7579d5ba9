// How a game talks to Pexlo (docs/game-sdk.md), with the few messages written by hand. Replies come in order,
// so the game sends on without waiting for the player's answer; it plays the same whatever that is, and
// without Pexlo.
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

enum { CONNECT = 1, SET_PRESENCE = 2, UNLOCK_ACHIEVEMENT = 4, MARK_MOMENT = 6 };

// `size` is also where the next field goes, so a zeroed message is an empty one.
typedef struct {
    uint8_t bytes[512];
    uint32_t size;
} Message;

// Protobuf's varint: seven bits a byte, lowest first, with the top bit set while more follow. 8000
// becomes C0 3E.
static void put_varint(Message* message, uint32_t number)
{
    for (; number > 127; number >>= 7)
        message->bytes[message->size++] = (number & 127) | 128;
    message->bytes[message->size++] = number;
}

// The low three bits of a tag give the wire type, 0 for a varint; field 2 therefore has the tag
// 16.
static void put_number(Message* message, int field, uint32_t number)
{
    put_varint(message, field << 3);
    put_varint(message, number);
}

// Wire type 2, a length and then the bytes, serves texts and nested messages alike. Field 3 has
// the tag 26.
static void put_bytes(Message* message, int field, const void* bytes, uint32_t size)
{
    put_varint(message, field << 3 | 2);
    put_varint(message, size);
    memcpy(message->bytes + message->size, bytes, size);
    message->size += size;
}

static void put_text(Message* message, int field, const char* text)
{
    put_bytes(message, field, text, strlen(text));
}

// Wraps the payload in a frame of id, method and payload. Four bytes are kept free in front and
// filled last, when the length is known: lowest byte first and without themselves, so a frame of
// 24 bytes begins 14 00 00 00.
static void request(int pexlo, int method, const Message* payload)
{
    static uint32_t id;
    Message frame = {.size = 4};
    put_number(&frame, 1, ++id);
    put_number(&frame, 2, method);
    put_bytes(&frame, 3, payload->bytes, payload->size);
    for (int place = 0; place < 4; ++place)
        frame.bytes[place] = (frame.size - 4) >> 8 * place;
    // If Pexlo has gone, no SIGPIPE ends the game, and a full socket does not hold up its picture.
    send(pexlo, frame.bytes, frame.size, MSG_NOSIGNAL | MSG_DONTWAIT);
}

// -1 when Pexlo does not run.
static int connect_to_pexlo(const char* app)
{
    struct sockaddr_un address = {.sun_family = AF_UNIX};
    const char* folder = getenv("XDG_RUNTIME_DIR");
    if (!folder)
        return -1;
    snprintf(address.sun_path, sizeof address.sun_path, "%s/pexlo-sdk", folder);
    int pexlo = socket(AF_UNIX, SOCK_STREAM, 0);
    if (connect(pexlo, (struct sockaddr*)&address, sizeof address) != 0) {
        close(pexlo);
        return -1;
    }
    // This has to be the first request on the connection. Field 3 is repeated, one entry for each
    // feature the game wants to use.
    Message hello = {0};
    put_text(&hello, 1, app);
    put_text(&hello, 2, "production");
    put_text(&hello, 3, "presence");
    put_text(&hello, 3, "achievements");
    put_text(&hello, 3, "moments");
    request(pexlo, CONNECT, &hello);
    return pexlo;
}

static void tell_of_lap(int pexlo, const char* game, int lap)
{
    char text[512];
    // Ends as soon as nothing is waiting, since `recv` then returns -1. The buffer serves again
    // for the text below.
    while (recv(pexlo, text, sizeof text, MSG_DONTWAIT) > 0) // replies must be taken, also by who needs none
        ;
    Message line = {0}, achievement = {0}, moment = {0}, title = {0};
    snprintf(text, sizeof text, "Racing · lap %d", lap);
    put_text(&line, 1, text);
    request(pexlo, SET_PRESENCE, &line);
    // The start of lap 2 means that the first is finished, so the achievement and the moment are
    // sent once in a run.
    if (lap != 2)
        return;

    put_text(&achievement, 1, "first-steps");
    request(pexlo, UNLOCK_ACHIEVEMENT, &achievement);
    // The title is a message within the moment. It has to be complete before `put_bytes` adds it,
    // because its length is written first.
    put_text(&title, 1, "en");
    put_text(&title, 2, "First lap");
    put_number(&moment, 2, 3);
    put_text(&moment, 5, "first-lap");
    put_number(&moment, 6, 8000);
    put_number(&moment, 7, 2000);
    put_bytes(&moment, 8, title.bytes, title.size);
    put_text(&moment, 9, game);
    request(pexlo, MARK_MOMENT, &moment);
}
