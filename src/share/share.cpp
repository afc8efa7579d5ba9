#include "share/share.h"

namespace pexlo {

void make_share(Core& core)
{
    core.share = std::make_shared<Share>(core);
}

void begin_share(Core& core)
{
    core.run([&core] { core.share->watcher.run(); });
}

}
