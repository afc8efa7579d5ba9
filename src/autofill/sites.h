// Which login belongs to which page, decided from texts alone.
#pragma once

#include <optional>

#include "records/vault.h"

namespace pexlo {

// Of an address as a browser shows it or a person types it: in lower case, without "www.". None for a name
// without a dot, or with other than ASCII letters, digits and hyphens.
std::optional<std::string> url_site_host(std::string_view address);
std::string url_path(std::string_view address); // in lower case; "/" at least

// One lies below the other, or both belong to one maker who signs people in across its domains.
bool sites_match(std::string_view host, std::string_view other_host);

bool is_sign_in_page(std::string_view host, std::string_view path);
// The login's address leads to this very page, not only to its site.
bool entry_names_page(const EntryRow& row, std::string_view host, std::string_view path);

bool entry_fits_site(const EntryRow& row, std::string_view host);
bool entry_fits_steam(const EntryRow& row);

}
