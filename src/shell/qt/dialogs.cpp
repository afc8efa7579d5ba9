/*
 * Asks the person for files or a folder and blocks the caller until there is an answer. The dialog
 * is made and shown on the window thread, and a promise carries the chosen paths back. Calling
 * this on the window thread itself would block the very loop that the dialog needs.
 */
#include "platform/dialogs.h"

#include <future>

#include <QApplication>
#include <QDir>
#include <QFileDialog>

#include "shell/qt/qt_text.h"
#include "shell/qt/window_thread.h"
#include "shell/shell.h"

namespace pexlo {

namespace {

// Gives one filter for each kind, with extensions as given and in capitals: "Images" with png and
// jpg becomes "Images (*.png *.PNG *.jpg *.JPG)". Extensions come without their dot.
QStringList filters_of(const std::vector<FileKind>& kinds)
{
    if (kinds.empty())
        return {"All files (*)"};
    QStringList filters;
    for (const auto& kind : kinds) {
        QStringList patterns;
        // GTK's dialog tells "JPG" from "jpg".
        for (const auto& extension : kind.extensions)
            patterns << "*." + qt_text(extension) << "*." + qt_text(extension).toUpper();
        filters << qt_text(kind.name) + " (" + patterns.join(' ') + ")";
    }
    return filters;
}

// Opens a dialog and waits, beside the window thread, for what the person chooses: nothing when it is
// cancelled.
std::vector<Path> ask(std::string_view title, std::function<void(QFileDialog&)> prepare)
{
    auto chosen = std::make_shared<std::promise<std::vector<Path>>>();
    auto answer = chosen->get_future();
    // The promise is moved, not copied, into the work. If this function kept a share, a dialog
    // destroyed unanswered would not break the promise, and get would wait forever.
    post_to_window_thread([title = qt_text(title), prepare = std::move(prepare), chosen = std::move(chosen)] {
        // Shared by all dialogs and touched only on the window thread, so it needs no lock.
        // Cancelling leaves it as it was.
        static QString folder = QDir::homePath(); // where the person was last
        auto* dialog = new QFileDialog(QApplication::activeWindow(), title, folder);
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        prepare(*dialog);
        // Comes for acceptance and cancelling alike; the latter hands over an empty list.
        QObject::connect(dialog, &QDialog::finished, [dialog, chosen](int result) {
            std::vector<Path> paths;
            if (result == QDialog::Accepted) {
                folder = dialog->directory().absolutePath();
                for (const auto& path : dialog->selectedFiles())
                    paths.emplace_back(path.toStdString());
            }
            chosen->set_value(std::move(paths));
        });
        // Returns at once, so the window thread goes on handling events while the dialog is up.
        dialog->open();
    });
    try {
        return answer.get();
    } catch (const std::future_error&) {
        return {}; // it went with its window
    }
}

class WindowDialogs final : public Dialogs {
public:
    std::vector<Path> pick_files(std::string_view title, const std::vector<FileKind>& kinds,
                                 bool several) override
    {
        return ask(title, [filters = filters_of(kinds), several](QFileDialog& dialog) {
            dialog.setFileMode(several ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
            // The list then shows "Images" without the doubled patterns behind it.
            dialog.setOption(QFileDialog::HideNameFilterDetails);
            dialog.setNameFilters(filters);
        });
    }
    std::optional<Path> pick_folder(std::string_view title) override
    {
        auto chosen = ask(title, [](QFileDialog& dialog) {
            dialog.setFileMode(QFileDialog::Directory);
            dialog.setOption(QFileDialog::ShowDirsOnly);
        });
        return chosen.empty() ? std::nullopt : std::optional(chosen.front());
    }
};

}

std::shared_ptr<Dialogs> window_dialogs()
{
    return std::make_shared<WindowDialogs>();
}

}
