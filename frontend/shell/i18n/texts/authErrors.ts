import { defineTexts } from "../language.ts";

export const authErrorTexts = defineTexts(
  {
    network: "网络错误，请稍后重试",
    loginFailed: "登录失败，请检查账号密码",
    codeInvalid: "验证码错误或已过期",
    tokenLoginFailed: "Token 登录失败",
    codeSendFailed: "验证码发送失败",
    sessionExpired: "登录已过期，请重新登录",
    sessionInvalid: "登录状态已失效，请重新登录",
    kickedOtherDevice: "您的账号可能已在其他设备登录，当前登录已失效",
    authServiceHttp: "鉴权服务响应异常（HTTP {status}）",
    authTimeout: "鉴权请求超时，当前登录状态保持不变",
    networkUnavailable: "网络连接异常，暂时无法验证登录状态",
    unknownAuthResponse: "鉴权服务返回了无法识别的响应",
    credentialEmpty: "账号和密码不能为空",
    captchaSdkUnavailable: "验证码组件不可用，请稍后重试",
  },
  {
    network: "Network error. Please try again later.",
    loginFailed: "Sign-in failed. Check your username and password.",
    codeInvalid: "The verification code is incorrect or has expired",
    tokenLoginFailed: "Token sign-in failed",
    codeSendFailed: "Failed to send the verification code",
    sessionExpired: "Your session has expired. Please sign in again.",
    sessionInvalid: "Your session is no longer valid. Please sign in again.",
    kickedOtherDevice:
      "Your account may have signed in on another device, so this session is no longer valid.",
    authServiceHttp: "The authentication service returned an unexpected response (HTTP {status})",
    authTimeout: "The authentication request timed out; your session is unchanged",
    networkUnavailable: "Network problem — your session cannot be verified right now",
    unknownAuthResponse: "The authentication service returned an unrecognized response",
    credentialEmpty: "Username and password are required",
    captchaSdkUnavailable: "The captcha is unavailable. Please try again later.",
  },
);
