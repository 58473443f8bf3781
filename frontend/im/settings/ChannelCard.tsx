import { ChevronDown, TriangleAlert } from "lucide-react";
import { useId } from "react";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { classNames } from "../../shell/classNames.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { Toggle } from "../../shell/ui/Toggle.tsx";
import PlatformBadge from "../PlatformBadge.tsx";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import { ChannelEditor } from "./ChannelEditor.tsx";
import { StatusDot } from "./StatusDot.tsx";

interface ChannelCardProps {
  channel: IMChannel;
  isOpen: boolean;
  onToggle: () => void;
}

export function ChannelCard({ channel, isOpen, onToggle }: ChannelCardProps) {
  const { format } = useI18n();
  const texts = useTexts(imChannelSettingsTexts);
  const editorId = useId();
  const { id, platform, name, enabled, status, authMode, lastError } = channel;
  const sessionCount = useIMChannelStore((state) => state.getSessionsByChannel(id).length);
  return (
    <li className="rounded-card border border-border bg-card">
      <div className="flex items-center gap-3 pr-4">
        <div className="relative flex min-w-0 flex-1 items-center gap-3 py-3 pl-4">
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={editorId}
            aria-label={format(texts.edit, { name })}
            className="absolute inset-0 z-1 rounded-card"
            onClick={onToggle}
          />
          <PlatformBadge platform={platform} />
          <span className={classNames("min-w-0 flex-1", !enabled && "opacity-60")}>
            <span className="block truncate font-medium text-body leading-6">{name}</span>
            <span className="flex flex-wrap items-center gap-x-1.5 text-muted text-note">
              <StatusDot status={status} />
              <span aria-hidden>·</span>
              <span>{authMode === "qr" ? texts.authModeQr : texts.authModeApp}</span>
              {sessionCount > 0 && (
                <>
                  <span aria-hidden>·</span>
                  <span>{`${texts.activeSessions}: ${sessionCount}`}</span>
                </>
              )}
            </span>
          </span>
          <ChevronDown
            size={16}
            className={classNames(
              "shrink-0 text-muted transition-transform duration-180",
              isOpen && "rotate-180",
            )}
          />
        </div>
        <Toggle
          size="md"
          checked={enabled}
          aria-label={format(texts.enable, { name })}
          onChange={() => useIMChannelStore.getState().updateChannel(id, { enabled: !enabled })}
        />
      </div>
      {status === "error" && lastError && (
        <div className="px-4 pb-3">
          <InlineNotice tone="danger" icon={<TriangleAlert size={15} />}>
            {lastError}
          </InlineNotice>
        </div>
      )}
      {isOpen && <ChannelEditor id={editorId} channel={channel} />}
    </li>
  );
}
