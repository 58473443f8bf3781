import { defineTexts } from "../language.ts";

/** The texts of the account's menu, of the profile dialog and of the notice about an expired sign-in. */
export const accountMenuTexts = defineTexts(
  {
    quickLogin: "登录",
    defaultNickname: "用户",
    regularUser: "普通用户",
    logout: "退出登录",
    logoutTitle: "退出登录？",
    logoutMessage: "退出后企业模型和云端服务将不可用，正在进行的回答会停止。本机的对话和文件不受影响。",
    editProfile: "编辑资料",
    changeAvatar: "更换头像",
    nickname: "昵称",
    nicknamePlaceholder: "最多 20 个字",
    resetProfile: "恢复默认",
    sessionExpired: {
      title: "登录已失效",
      defaultMessage: "您的登录状态已失效，请重新登录后继续使用",
      reLogin: "重新登录",
    },
  },
  {
    quickLogin: "Sign in",
    defaultNickname: "User",
    regularUser: "Standard user",
    logout: "Sign out",
    logoutTitle: "Sign out?",
    logoutMessage:
      "The hosted models and cloud services will be unavailable, and answers in progress will stop. Your chats and files stay on this computer.",
    editProfile: "Edit profile",
    changeAvatar: "Change picture",
    nickname: "Nickname",
    nicknamePlaceholder: "Up to 20 characters",
    resetProfile: "Reset",
    sessionExpired: {
      title: "Session Expired",
      defaultMessage: "Your session is no longer valid. Sign in again to continue.",
      reLogin: "Sign in again",
    },
  },
);
