import { getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { getIMPlugin, getRegisteredPluginManifests } from "../plugins/pluginRegistry.ts";
import { WeChatAdapter } from "../wechat/WeChatAdapter.ts";
import { CustomAdapter } from "./CustomAdapter.ts";
import { DingtalkAdapter } from "./DingtalkAdapter.ts";
import { FeishuAdapter } from "./FeishuAdapter.ts";
import type { IMAdapter } from "./IMAdapter.ts";
import { SlackAdapter } from "./SlackAdapter.ts";
import { WecomAdapter } from "./WecomAdapter.ts";

/** In the order in which the settings offer the platforms. */
const builtIn: IMAdapter[] = [
  new FeishuAdapter(),
  new DingtalkAdapter(),
  new WecomAdapter(),
  new SlackAdapter(),
  new WeChatAdapter(),
  new CustomAdapter(),
];

/** If a plugin uses the name of a built-in platform, the built-in adapter wins. */
export function getAdapter(platform: string): IMAdapter | undefined {
  return builtIn.find(({ config }) => config.platform === platform) ?? getIMPlugin(platform)?.adapter;
}

/** The platforms for which the user can add a channel. */
export function getIMPlatformOptions(): { value: string; label: string }[] {
  return [...builtIn.map(({ config }) => config), ...getRegisteredPluginManifests()]
    .filter(({ platform }) => platform !== "custom")
    .map(({ platform }) => ({ value: platform, label: getPlatformDisplayName(platform) }));
}

/** The platform's name in the user's language. For a plugin's platform it is the name in the manifest. */
export function getPlatformDisplayName(platform: string): string {
  const names: Record<string, string> = getTexts(imChannelTexts).platforms;
  const ownName = Object.hasOwn(names, platform) ? names[platform] : undefined;
  return ownName ?? getIMPlugin(platform)?.manifest.displayName ?? platform;
}
