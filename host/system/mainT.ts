const texts = {
  zh: {
    trayShow: "显示 TavoAgent",
    trayQuit: "退出",
    notificationPermissionBody: "桌面通知已开启，任务完成时会在这里提醒你。",
    notificationDefaultBody: "有一条新消息。",
    newMailFrom: "收到来自 {sender} 的新邮件",
    newMailCount: "{account} 收到 {count} 封新邮件",
    newMailSender: "新邮件",
    newMailBody: "点击 TavoAgent 查看邮件",
    saidAtScreen: "大屏幕前的人说",
    backupsFail: "客户库无法备份",
    backupsFailBody: "客户库文件可能已损坏，或者磁盘已满。最近一份可用的备份：{copy}",
    noBrowser:
      "TavoAgent 的窗口需要 Chrome、Edge 或 Chromium 浏览器，但没有找到。请安装其中一个，或用环境变量 TAVOAGENT_BROWSER 指定浏览器程序。",
    windowFailed:
      "TavoAgent 在已安装的浏览器中都打不开窗口，通常是公司的浏览器策略所致。请安装另一个浏览器（Chrome、Edge、Chromium 或 Brave），或请 IT 部门在其中一个里允许 RemoteDebuggingAllowed 和 DeveloperToolsAvailability，然后重新启动 TavoAgent。",
    diskFull: "磁盘已满，窗口无法打开。请先腾出一些空间，再启动 TavoAgent。",
    alreadyRunning: "TavoAgent 已在运行",
    alreadyRunningBody:
      "TavoAgent 已经在运行，请切回已打开的窗口。如果没有这样的窗口，可能是这台电脑的另一个用户正在使用它。",
    portTaken:
      "TavoAgent 需要使用本机端口 {port}，但它已被另一个程序占用。请关闭那个程序，然后重新启动 TavoAgent。",
    portFailed: "TavoAgent 在本机使用的端口被系统占用，现在无法工作。重启电脑通常可以解决。",
  },
  en: {
    trayShow: "Show TavoAgent",
    trayQuit: "Quit",
    notificationPermissionBody: "Desktop notifications are on: finished tasks are announced here.",
    notificationDefaultBody: "There is something new.",
    newMailFrom: "New email from {sender}",
    newMailCount: "{account}: {count} new messages",
    newMailSender: "an unknown sender",
    newMailBody: "Open TavoAgent to read it",
    saidAtScreen: "Said at the screen",
    backupsFail: "Your customers can't be backed up",
    backupsFailBody: "Their file may be damaged, or the disk full. The latest good copy: {copy}",
    noBrowser:
      "TavoAgent shows its window with Chrome, Edge or Chromium, and none of them was found. Please install one, or name its program in the environment variable TAVOAGENT_BROWSER.",
    windowFailed:
      "TavoAgent could not open its window in any installed browser. The cause is mostly a company's policy for browsers. Install another one (Chrome, Edge, Chromium or Brave), or ask your IT department to allow RemoteDebuggingAllowed and DeveloperToolsAvailability in one of them, then start TavoAgent again.",
    diskFull:
      "The disk is full, so the window could not be opened. Please free some space, then start TavoAgent again.",
    alreadyRunning: "TavoAgent is already running",
    alreadyRunningBody:
      "TavoAgent is already running: please switch to its open window. If there is none, another user of this computer may be working with it.",
    portTaken:
      "TavoAgent needs port {port} of this computer, and another program is using it. Please close that program, then start TavoAgent again.",
    portFailed:
      "The system has reserved the port that TavoAgent uses on this computer, so it can't work now. Restarting the computer usually helps.",
  },
};

/** The host's own texts, in the system's language. */
export function mainT(): (typeof texts)["en"] {
  return navigator.language.startsWith("zh") ? texts.zh : texts.en;
}
