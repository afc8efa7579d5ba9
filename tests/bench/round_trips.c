// round_trips SOCKET FIRST REQUEST, both frames in hexadecimal: prints the median microseconds in which the socket
// answers the request, and in which another process echoes it.
#include <stdio.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <time.h>
#include <unistd.h>

enum { ROUNDS = 20000 };

static size_t from_hex(const char* text, unsigned char* bytes)
{
    size_t size = 0;
    // Two digits make one byte, so "0a1f" gives 2. At the end of the text `sscanf` returns EOF,
    // which stops the loop.
    while (sscanf(text + 2 * size, "%2hhx", bytes + size) == 1)
        ++size;
    return size;
}

static double round_trip(int peer, unsigned char* bytes, size_t size)
{
    char reply[512];
    struct timespec from, to;
    clock_gettime(CLOCK_MONOTONIC, &from);
    if (write(peer, bytes, size) <= 0 || read(peer, reply, sizeof reply) <= 0)
        exit(1);
    clock_gettime(CLOCK_MONOTONIC, &to);
    // The nanoseconds may go backwards across a second: 1 s and -999999000 ns make 1000000 -
    // 999999 = 1 microsecond.
    return (to.tv_sec - from.tv_sec) * 1e6 + (to.tv_nsec - from.tv_nsec) / 1e3;
}

static int in_order(const void* a, const void* b)
{
    // Gives 1, 0 or -1. A plain difference such as 0.4 would become 0 as an int and pass for
    // equal.
    return (*(double*)a > *(double*)b) - (*(double*)a < *(double*)b);
}

int main(int argc, char** argv)
{
    unsigned char bytes[512];
    int echo[2];
    if (argc != 4 || socketpair(AF_UNIX, SOCK_STREAM, 0, echo) != 0)
        return 1;
    if (fork() == 0) {
        // The child must drop its copy of the parent's end, or its `read` would never see the end
        // of the stream once the parent is gone.
        close(echo[0]);
        for (ssize_t size; (size = read(echo[1], bytes, sizeof bytes)) > 0 && write(echo[1], bytes, size) > 0;)
            ;
        return 0;
    }
    struct sockaddr_un address = {.sun_family = AF_UNIX};
    snprintf(address.sun_path, sizeof address.sun_path, "%s", argv[1]);
    int peers[] = {socket(AF_UNIX, SOCK_STREAM, 0), echo[0]};
    if (connect(peers[0], (struct sockaddr*)&address, sizeof address) != 0)
        return 1;
    // The first frame goes out once and its time is not kept.
    round_trip(peers[0], bytes, from_hex(argv[2], bytes));

    static double times[2][ROUNDS];
    size_t size = from_hex(argv[3], bytes);
    // The socket and the echo take turns, so a busy moment of the PC weighs on both alike.
    for (int round = 0; round < ROUNDS; ++round)
        for (int which = 0; which < 2; ++which)
            times[which][round] = round_trip(peers[which], bytes, size);
    for (int which = 0; which < 2; ++which) {
        qsort(times[which], ROUNDS, sizeof(double), in_order);
        // The socket's median comes first, then the echo's; each is element 10000 of the 20000
        // sorted times.
        printf("%f\n", times[which][ROUNDS / 2]);
    }
}
