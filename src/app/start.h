#pragma once

namespace pexlo {

[[noreturn]] void start(int argc, char** argv);

}
