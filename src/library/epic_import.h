// Brings the games that the user's account at the Epic Games store owns into the library, with the hours that
// the store counted: neither is known to any file of this PC.
#pragma once

#include <atomic>
#include <string>

#include "core/core.h"
#include "store/store.h"

namespace pexlo {

// The label of the window with the store's sign-in page.
inline constexpr std::string_view epic_window = "epic-login";

class EpicImport {
public:
    explicit EpicImport(Core& core) : core_(core) {}

    bool is_possible() const; // the store knows this build
    // Opens the store's sign-in page; its end starts the import. The page hears of each step by "epic:state".
    Result<> sign_in();
    void sign_in_window_closed();

    // With the code that the sign-in ended with.
    void import(std::string_view code);
    EpicState last() const; // when that was, and what it brought

private:
    Result<ImportSummary> import_games(std::string_view code);
    void report(std::string_view stage, std::optional<ImportSummary> summary = std::nullopt,
                std::optional<std::string> error = std::nullopt);

    Core& core_;
    std::atomic<bool> busy_ = false, code_taken_ = false;
};

}
