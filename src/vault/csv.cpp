/*
 * Writes the entries as CSV text, a header and then a line for each, with every value quoted so
 * that commas and line breaks in it do not split a row.
 */
#include "vault/csv.h"

namespace pexlo {

namespace {

void append_field(std::string& csv, std::string_view text)
{
    csv += '"';
    // A spreadsheet would run it as a formula.
    if (text.find_first_of("=+-@") == 0)
        csv += '\'';
    // A quote within a value is doubled: a"b becomes "a""b".
    for (char c : text)
        csv.append(c == '"' ? 2 : 1, c);
    csv += '"';
}

}

Secret export_csv(const std::vector<VaultEntry>& entries)
{
    std::string csv = "title,url,username,password,notes,folder,totp\r\n";
    for (const auto& entry : entries) {
        // The order has to match the header; totp follows on its own, without a comma after it.
        for (auto field : std::initializer_list<std::string_view>{entry.title, entry.url, entry.username,
                                                                  entry.password.reveal(),
                                                                  entry.notes.reveal(), entry.folder}) {
            append_field(csv, field);
            csv += ',';
        }
        append_field(csv, entry.totp.reveal());
        csv += "\r\n";
    }
    return Secret(std::move(csv));
}

}
