// The moments that games mark: each becomes a clip once it is over.
#pragma once

#include <list>

#include "clips/recorder/saver.h"

namespace pexlo {

class Moments {
public:
    Moments(Core& core, Recorder& recorder, Saver& saver) : core_(core), recorder_(recorder), saver_(saver) {}

    // Whether a clip will be made of it.
    bool mark(Moment moment);

private:
    struct Waiting {
        Moment moment;
        WantedScene scene;
    };

    void serve();

    Core& core_;
    Recorder& recorder_;
    Saver& saver_;
    // By the time at which they are over. One job serves them all, for as long as there are any.
    Guarded<std::list<std::shared_ptr<const Waiting>>> waiting_;
    Bell came_;
};

}
