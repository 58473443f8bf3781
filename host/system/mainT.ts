const texts = {
  zh: {
    trayShow: "显示 TavoAgent",
    trayQuit: "退出",
    notificationPermissionBody: "桌面通知已开启，任务完成时会在这里提醒你。",
    notificationDefaultBody: "有一条新消息。",
  },
  en: {
    trayShow: "Show TavoAgent",
    trayQuit: "Quit",
    notificationPermissionBody: "Desktop notifications are on: finished tasks are announced here.",
    notificationDefaultBody: "There is something new.",
  },
};

/** The host's own texts, in the system's language. */
export const mainT = Intl.DateTimeFormat().resolvedOptions().locale.startsWith("zh") ? texts.zh : texts.en;
