#include "core/keyring.h"

#include <future>
#include <system_error>
#include <thread>

#include "platform/secret_store.h"

namespace pexlo {

namespace {

constexpr Milliseconds farewell(500); // of the program's end, for a keyring that is still busy

// The question has a thread of its own, which is left behind when the answer does not come.
template <class T>
Result<T> ask_keeper(Core& core, Milliseconds patience, std::function<Result<T>(SecretStore&)> question)
{
    struct Talk {
        std::promise<Result<T>> answer;
        Bell answered;
    };
    auto talk = std::make_shared<Talk>();
    auto answer = talk->answer.get_future();
    auto ask = [talk, question, clock = core.clock, keeper = core.system.secrets] {
        talk->answer.set_value(question(*keeper));
        clock->ring(talk->answered);
        keeper->forget_replaced(); // now that nobody waits
    };
    try {
        std::thread(ask).detach();
    } catch (const std::system_error&) {
        ask(); // The system has no further thread: then the caller waits, however long it takes.
    }
    core.clock->wait(patience, talk->answered);
    if (answer.wait_for(farewell) != std::future_status::ready)
        return keyring_is_silent();
    return answer.get();
}

}

std::unexpected<Error> keyring_is_silent()
{
    return said("The keyring does not answer. Unlock it and try again.");
}

Result<Secret> read_from_keyring(Core& core, std::string_view name, Milliseconds patience)
{
    return ask_keeper<Secret>(core, patience,
                              [name = std::string(name)](SecretStore& keeper) -> Result<Secret> {
                                  return TRY(keeper.read(name)).value_or(Secret());
                              });
}

Result<> keep_in_keyring(Core& core, std::string_view name, const Secret& secret, Milliseconds patience)
{
    auto kept = std::make_shared<Secret>(secret.copy());
    return ask_keeper<void>(core, patience, [name = std::string(name), kept](SecretStore& keeper) {
        return kept->empty() ? keeper.remove(name) : keeper.write(name, *kept);
    });
}

bool keyring_stays_locked(Core& core)
{
    return ask_keeper<bool>(core, Hours(24),
                            [](SecretStore& keeper) -> Result<bool> { return keeper.stays_locked(); })
        .value_or(false);
}

}
