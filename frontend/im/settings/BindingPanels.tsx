import { useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import type { WeChatCredentials } from "../wechat/iLinkApi.ts";
import type { FeishuRegistration } from "./FeishuQrOnboardingStrategy.ts";
import { QRPanel } from "./QRPanel.tsx";
import { logInToWeChat, registerFeishuApp } from "./qrLogins.ts";

interface PanelProps<Credentials> {
  onCompleted: (credentials: Credentials) => unknown;
  startsAtOnce?: boolean;
}

export function FeishuQRPanel({ onCompleted, startsAtOnce }: PanelProps<FeishuRegistration>) {
  const texts = useTexts(imChannelSettingsTexts);
  return (
    <QRPanel
      login={registerFeishuApp}
      onCompleted={onCompleted}
      startsAtOnce={startsAtOnce}
      alt="Feishu QR Code"
      texts={{ hint: texts.feishuBindHint, waiting: texts.feishuWaiting }}
    />
  );
}

export function WeChatQRPanel({ onCompleted, startsAtOnce }: PanelProps<WeChatCredentials>) {
  const texts = useTexts(imChannelSettingsTexts);
  return (
    <QRPanel
      login={logInToWeChat}
      onCompleted={onCompleted}
      startsAtOnce={startsAtOnce}
      alt="WeChat QR Code"
      texts={{ hint: texts.wechatBindHint, waiting: texts.wechatWaiting }}
    />
  );
}
