#include "platform/machine/memory.h"
#include "server/server_main.h"

int main(int argc, char** argv)
{
    restart_with_huge_pages(argv);
    return server_main(argc, argv);
}
