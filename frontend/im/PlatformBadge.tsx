import slack from "bootstrap-icons/icons/slack.svg";
import wechat from "bootstrap-icons/icons/wechat.svg";
import { getPlatformDisplayName } from "./outbound/platforms.ts";
import { getIMPlugin } from "./plugins/pluginRegistry.ts";

/** The platforms' brand colours, darkened until the white label or icon on them is readable. */
const marks: Record<string, { color: string; label?: string; icon?: string }> = {
  feishu: { color: "#2a5bd7", label: "飞" },
  dingtalk: { color: "#0b6bcb", label: "钉" },
  wecom: { color: "#1f6f9f", label: "微" },
  slack: { color: "#611f69", icon: slack },
  wechat: { color: "#07823f", icon: wechat },
  custom: { color: "#4b515d", label: "H" },
};

/** The small mark by which the user recognises a chat platform. */
export default function PlatformBadge({ platform }: { platform: string }) {
  const { color, label, icon } = (Object.hasOwn(marks, platform) && marks[platform]) || {
    color: "#4b515d",
    label: getIMPlugin(platform)?.manifest.shortLabel ?? platform.slice(0, 2).toUpperCase(),
  };
  return (
    <span
      role="img"
      aria-label={getPlatformDisplayName(platform)}
      title={getPlatformDisplayName(platform)}
      className="flex size-4 shrink-0 items-center justify-center rounded-[4px] font-bold text-[10px] leading-none"
      style={{ backgroundColor: color, color: "#fff" }}
    >
      {icon ? (
        <span className="size-2.5 bg-current" style={{ mask: `url("${icon}") center / contain no-repeat` }} />
      ) : (
        label
      )}
    </span>
  );
}
