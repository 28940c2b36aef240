#include "KRModels/AppFoundation/Directories.h"

#include "BundleUtils/BundleUtils.h"
#include "KRLog/KRLogFiles.h"
#include "KRModels/AppFoundation/Constants.h"
#include "platform/Bundle.h"

namespace kestovane {

std::filesystem::path defaultDatabaseDirectoryURL() {
    auto container = platform::folders::groupContainer(Constants::mainFileManagerApplicationGroupID());
    return container.value_or(appDirectory(platform::folders::applicationSupport())) / "DB";
}

std::filesystem::path logsDirectoryURL() {
    return logsDirectory(Constants::mainFileManagerApplicationGroupID(), BundleUtils::mainApp());
}

platform::Result<> releaseFile(platform::Descriptor file) {
    if (::close(file.release()) != 0) return platform::fail(platform::lastPosixError("close"));
    return {};
}

} // namespace kestovane
