# The public keys that the program checks downloaded code with: see docs/add-ons.md.
set(PEXLO_UPDATE_KEY "" CACHE STRING "The text of the minisign public key file that signs updates and add-ons")
set(PEXLO_SHOP_KEY "" CACHE STRING "The Ed25519 key that signs the studios' certificates, in base64")

# The cache holds one line of a value, so the key's line is kept and its comment dropped.
string(STRIP "${PEXLO_UPDATE_KEY}" key_line)
string(REGEX REPLACE "^.*\n" "" key_line "${key_line}")
set_property(CACHE PEXLO_UPDATE_KEY PROPERTY VALUE "${key_line}")

file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/built_in_keys.h @ONLY CONTENT [[
constexpr auto built_in_update_key = R"key(@PEXLO_UPDATE_KEY@)key";
constexpr auto built_in_shop_key = R"key(@PEXLO_SHOP_KEY@)key";
]])
set_source_files_properties(trusted_keys.cpp PROPERTIES INCLUDE_DIRECTORIES ${CMAKE_CURRENT_BINARY_DIR})
