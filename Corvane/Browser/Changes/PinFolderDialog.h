#pragma once

#include <memory>

namespace corvane {

class BrowserModel;

/// The dialog that pins a folder in the sidebar. It accepts only folders inside the home folder.
namespace PinFolderDialog {

/// Opens the dialog on the key window. Does nothing while no further folder can be pinned.
void present(const std::shared_ptr<BrowserModel>& model);

} // namespace PinFolderDialog

} // namespace corvane
