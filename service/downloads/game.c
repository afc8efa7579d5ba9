// Every game of the shop: the sample PC's game, which here also keeps a save in the folder that it is started in.
#include <stdio.h>
#include <sys/stat.h>
#include <time.h>

#define main play
#include "../../tests/pc/game.c"
#undef main

int main(int argc, char** argv)
{
    mkdir("saves", 0755);
    FILE* save = fopen("saves/visits.txt", "a");
    if (save) {
        fprintf(save, "%lld\n", (long long)time(NULL));
        fclose(save);
    }
    return play(argc, argv);
}
