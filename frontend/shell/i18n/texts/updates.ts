import { defineTexts } from "../language.ts";

export const updatesTexts = defineTexts(
  {
    newVersionAvailable: "发现新版本",
    comesInBackground: "v{version} 将在后台下载，不影响你继续工作。",
    showDetails: "查看",
    releaseNotes: "更新内容",
    viewOnGitHub: "在 GitHub 上查看",
    downloading: "正在下载更新",
    downloadingShort: "下载中",
    updatingShort: "更新中",
    restartPending: "重启更新",
    restartToInstall: "重启并安装更新",
    downloadFailed: "更新失败",
    noDownload: "更新没有下载完。请检查网络，然后重试。({reason})",
  },
  {
    newVersionAvailable: "New version available",
    comesInBackground: "v{version} downloads in the background while you work.",
    showDetails: "Details",
    releaseNotes: "What's new",
    viewOnGitHub: "View on GitHub",
    downloading: "Downloading the update",
    downloadingShort: "Loading",
    updatingShort: "Updating",
    restartPending: "Restart",
    restartToInstall: "Restart to install",
    downloadFailed: "The update failed",
    noDownload: "The update could not be downloaded. Check the network, then try again. ({reason})",
  },
);
