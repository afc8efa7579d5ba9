#include "app/start.h"

int main(int argc, char** argv)
{
    pexlo::start(argc, argv);
}
