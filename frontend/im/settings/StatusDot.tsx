import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import type { ChannelStatus } from "../store/IMChannel.ts";

const colors: Record<ChannelStatus, string> = {
  connected: "bg-success",
  error: "bg-danger",
  connecting: "bg-faint",
  unheard: "bg-faint",
  disconnected: "bg-faint",
};

export function StatusDot({ status }: { status: ChannelStatus }) {
  const label = useTexts(imChannelSettingsTexts).status[status];
  return (
    <span className="flex items-center gap-1.5">
      <span
        aria-hidden
        className={classNames(
          "size-2 shrink-0 rounded-full",
          colors[status],
          status === "connecting" && "animate-pulse",
        )}
      />
      {label}
    </span>
  );
}
