#include "Platform/Interface/Desktop/Dialogs.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Desktop/AlertWindow.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"
#include "Platform/Threads/MainLoop.h"

#include <QAbstractButton>
#include <QAction>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QShortcut>
#include <QTreeView>

#include <utility>

namespace platform::ui {
namespace {

DialogStandIn standIn;

QWidget* widgetOf(Window* window) { return window ? window->widget() : nullptr; }

/// `folder`, or the nearest folder above it that the toolkit can show: it finds nothing whose path isn't UTF-8.
std::string showableFolder(std::string folder)
{
    while (QFile::encodeName(QFile::decodeName(folder.c_str())) != folder.c_str())
        folder = paths::parent(folder);
    return folder;
}

/// The toolkit's file dialog in the look of the views. The desktop's own can't validate a choice while it stays open.
class FilePanel : public QFileDialog {
protected:
    FilePanel(Window* window, const std::string& folder, const std::string& prompt, const std::string& message)
        : QFileDialog(widgetOf(window))
    {
        setOption(DontUseNativeDialog); // makes the toolkit's own fields
        list_ = findChild<QTreeView*>(QStringLiteral("treeView"));
        name_ = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
        setDirectory(QFile::decodeName(showableFolder(folder).c_str()));
        if (!prompt.empty())
            setLabelText(Accept, toQt(prompt));
        simplifyFileDialog(*this);
        addLastRow(message);
        colorFileDialog(*this, Application::shared().environment().colorScheme);
        keepWhatIsThere();
        readNameLiterally();
    }

    /// The item that is selected in the list, else what the name field says.
    QString chosen() const
    {
        const QModelIndexList selected = list_->selectionModel()->selectedRows();
        if (!selected.isEmpty())
            return selected.front().data(QFileSystemModel::FilePathRole).toString();
        const QString typed = name_->text();
        if (typed == QLatin1String("~") || typed.startsWith(QLatin1String("~/")))
            return QDir::homePath() + typed.mid(1);
        if (typed.startsWith(QLatin1Char('/')))
            return typed;
        return directory().absolutePath() + (typed.isEmpty() ? QString() : QLatin1Char('/') + typed);
    }

    bool event(QEvent* event) override
    {
        if (event->type() == QEvent::ApplicationPaletteChange)
            colorFileDialog(*this, Application::shared().environment().colorScheme);
        return QFileDialog::event(event);
    }

    QTreeView* list_ = nullptr;
    QLineEdit* name_ = nullptr;

private:
    /// Nothing can be dragged, renamed or deleted. Only a new folder gets its name in the list.
    void keepWhatIsThere()
    {
        for (QAbstractItemView* const view : findChildren<QAbstractItemView*>())
            view->setDragDropMode(QAbstractItemView::NoDragDrop);
        list_->setEditTriggers(QAbstractItemView::NoEditTriggers);
        qDeleteAll(findChildren<QShortcut*>()); // the Delete key
        for (const char* action : {"qt_rename_action", "qt_delete_action"})
            findChild<QAction*>(QLatin1String(action))->setVisible(false);
    }

    /// The toolkit takes quotes, "~ann" and ":a" in the field for more than parts of a name, selects what it finds and
    /// disables the button where it finds nothing.
    void readNameLiterally()
    {
        disconnect(name_, &QLineEdit::textChanged, this, nullptr);
        connect(name_, &QLineEdit::textEdited, list_, &QAbstractItemView::clearSelection);
        const auto enableButtons = [this] {
            for (QAbstractButton* const button : findChild<QDialogButtonBox*>()->buttons())
                button->setEnabled(true);
        };
        connect(name_, &QLineEdit::textChanged, this, enableButtons);
        connect(list_->selectionModel(), &QItemSelectionModel::selectionChanged, this, enableButtons);
    }

    /// The message, with the buttons beside it.
    void addLastRow(const std::string& message)
    {
        auto* const grid = qobject_cast<QGridLayout*>(layout());
        auto* const buttons = findChild<QDialogButtonBox*>();
        if (!grid || !buttons)
            return;
        auto* const label = new QLabel(toQt(message), this);
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
        grid->removeWidget(buttons);
        auto* const row = new QHBoxLayout;
        row->setContentsMargins(0, 8, 0, 0);
        row->addWidget(label, 1);
        row->addWidget(buttons);
        grid->addLayout(row, grid->rowCount(), 0, 1, -1);
    }
};

/// Closes only with a folder that isn't refused.
class FolderPanel final : public FilePanel {
public:
    FolderPanel(const FolderDialog& request, Window* window)
        : FilePanel(window, request.folder, request.prompt, request.message), request_(request)
    {
        setFileMode(Directory);
        setOption(ShowDirsOnly);
        setOption(ReadOnly, !request.canCreateFolders);
    }

    std::optional<std::string> answer() const { return result() == Accepted ? std::optional(folder_) : std::nullopt; }

protected:
    void accept() override
    {
        QString folder = chosen();
        const bool isThere = QFileInfo(folder).isDir();
        if (!isThere)
            folder = selectedFiles().value(0);
        folder_ = QFile::encodeName(folder).toStdString();
        if (request_.refuse) {
            if (const auto reason = request_.refuse(folder_)) {
                runAlertWindow(*reason, this);
                return;
            }
        }
        if (isThere)
            done(Accepted);
        else
            QFileDialog::accept(); // says so
    }

private:
    FolderDialog request_;
    std::string folder_;
};

/// Asks for the path of a new file; the caller deals with an existing one.
class SavePanel final : public FilePanel {
public:
    SavePanel(const SaveDialog& request, Window* window)
        : FilePanel(window, request.folder, request.prompt, request.message),
          request_(request),
          proposedName_(QFile::decodeName(request.name.c_str())),
          shownFolder_(showableFolder(request.folder))
    {
        if (const QString rest = QFile::decodeName(request.folder.substr(shownFolder_.size()).c_str()); !rest.isEmpty())
            unshownFolders_ = rest.mid(rest.startsWith(QLatin1Char('/')) ? 1 : 0) + QLatin1Char('/');
        setAcceptMode(AcceptSave);
        setFileMode(AnyFile);
        setOption(DontConfirmOverwrite);
        setWindowTitle(toQt(request.title));
        name_->setText(unshownFolders_ + proposedName_);
        if (!request.nameLabel.empty())
            setLabelText(FileName, toQt(request.nameLabel));
    }

    std::optional<std::string> answer() const
    {
        return result() == Accepted && !path_.empty() ? std::optional(path_) : std::nullopt;
    }

protected:
    void accept() override
    {
        // A folder that is selected in the list or typed into the name field is entered, not confirmed.
        const bool isSelected = list_->selectionModel()->hasSelection();
        const QFileInfo item(chosen());
        if (item.isDir() && (isSelected || (name_->isModified() && !name_->text().isEmpty()))) {
            const QString name = isSelected ? name_->text() : proposedName_;
            setDirectory(item.absoluteFilePath());
            name_->setText(name);
            name_->setFocus();
            return;
        }
        const auto [folder, name] = target();
        if (!files::isFolder(folder)) {
            // tr: The save panel: title of an alert, over the path of the folder that was typed.
            runAlertWindow({.title = localized("This folder doesn’t exist"), .text = folder}, this);
            return;
        }
        if (!isFileName(name))
            return;
        path_ = paths::append(folder, name);
        done(Accepted);
    }

private:
    /// The folder and the name. What the user left as it was proposed keeps its bytes, which the shown text may lack.
    std::pair<std::string, std::string> target() const
    {
        const auto bytes = [](const QString& text) { return QFile::encodeName(text).toStdString(); };
        QString name = name_->text();
        const bool keepsFolders = name.startsWith(unshownFolders_);
        if (keepsFolders)
            name.remove(0, unshownFolders_.size());
        std::string folder = bytes(directory().absolutePath());
        if (name.contains(QLatin1Char('/'))) {
            const QFileInfo typed(chosen());
            folder = bytes(typed.absolutePath());
            name = typed.fileName();
        } else if (keepsFolders && folder == paths::standardized(shownFolder_)) {
            folder = request_.folder;
        }
        return {folder, name == proposedName_ ? request_.name : bytes(name)};
    }

    const SaveDialog request_;
    const QString proposedName_;
    const std::string shownFolder_; // of the proposal
    QString unshownFolders_;        // between it and the proposed name, with a slash at the end
    std::string path_;
};

template <class Panel>
void show(Panel* panel, std::function<void(std::optional<std::string>)> answer)
{
    panel->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(
        panel, &QDialog::finished, panel, [panel, answer = std::move(answer)] { answer(panel->answer()); });
    panel->open();
}

void answerLater(std::function<void(std::optional<std::string>)> answer, std::optional<std::string> path)
{
    MainLoop::shared().post([=] { answer(path); });
}

} // namespace

int runAlert(const Alert& alert, Window* window)
{
    return standIn.alert ? standIn.alert(alert) : runAlertWindow(alert, widgetOf(window));
}

void showFolderDialog(
    const FolderDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer)
{
    if (standIn.folder)
        return answerLater(std::move(answer), standIn.folder(dialog));
    show(new FolderPanel(dialog, window), std::move(answer));
}

std::optional<std::string> runFolderDialog(const FolderDialog& dialog, Window* window)
{
    if (standIn.folder)
        return standIn.folder(dialog);
    FolderPanel panel(dialog, window);
    panel.exec();
    return panel.answer();
}

void showSaveDialog(const SaveDialog& dialog, Window* window, std::function<void(std::optional<std::string>)> answer)
{
    if (standIn.save)
        return answerLater(std::move(answer), standIn.save(dialog));
    show(new SavePanel(dialog, window), std::move(answer));
}

void setDialogStandIn(DialogStandIn other) { standIn = std::move(other); }

bool isFileName(const std::string& name)
{
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos &&
           name.find('\0') == std::string::npos;
}

} // namespace platform::ui
