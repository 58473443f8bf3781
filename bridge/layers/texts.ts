/**
 * Holds the wording of the web page dialogs and the label of the keyboard field, in two languages.
 * The choice is made anew on each call, so a dialog that is already open keeps its language when
 * the page's changes.
 */
const chinese = {
  page: "网页",
  ok: "确定",
  cancel: "取消",
  says: (site: string) => `${site} 提示`,
  leaveTitle: (site: string) => `要离开 ${site} 吗？`,
  leaveMessage: "你所做的更改可能不会保存。",
  leave: "离开",
  stay: "留在此页",
  printTitle: "这里无法打印",
  printMessage: "请在默认浏览器中打开此页面，然后打印。",
  passwordTitle: (site: string) => `登录 ${site}`,
  notPrivate: "与此网站的连接未加密。",
  userName: "用户名",
  password: "密码",
  signIn: "登录",
  permissionTitle: (site: string) => `${site} 请求权限`,
  permissions: {
    location: "此网站想要获取你的位置。",
    notifications: "此网站想要显示通知。",
    camera: "此网站想要使用你的摄像头。",
    microphone: "此网站想要使用你的麦克风。",
    clipboard: "此网站想要读取你复制的文字。",
  },
  allow: "允许",
  refuse: "拒绝",
};

/**
 * Typed after the Chinese texts, so a key missing here, also within `permissions`, fails the type
 * check.
 */
const english: typeof chinese = {
  page: "Web page",
  ok: "OK",
  cancel: "Cancel",
  says: (site) => `${site} says`,
  leaveTitle: (site) => `Leave ${site}?`,
  leaveMessage: "Changes you made may not be saved.",
  leave: "Leave",
  stay: "Stay",
  printTitle: "Printing isn't possible here",
  printMessage: "Open this page in your default browser to print it.",
  passwordTitle: (site) => `Sign in to ${site}`,
  notPrivate: "The connection to this site is not encrypted.",
  userName: "User name",
  password: "Password",
  signIn: "Sign in",
  permissionTitle: (site) => `${site} asks for permission`,
  permissions: {
    location: "This site wants to know your location.",
    notifications: "This site wants to show notifications.",
    camera: "This site wants to use your camera.",
    microphone: "This site wants to use your microphone.",
    clipboard: "This site wants to read the text you have copied.",
  },
  allow: "Allow",
  refuse: "Don't allow",
};

/** The texts in the current language of the window's page. */
export function layerTexts(): typeof chinese {
  // "en" and "en-GB" give English. Other values, such as "de" or a missing `lang`, give Chinese.
  return document.documentElement.lang.startsWith("en") ? english : chinese;
}
