import { TriangleAlert } from "lucide-react";
import { useId } from "react";
import { FoldingCard } from "../../settings/views/FoldingCard.tsx";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import PlatformBadge from "../PlatformBadge.tsx";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import { ChannelEditor } from "./ChannelEditor.tsx";
import { OwnerQuestion } from "./OwnerQuestion.tsx";
import { StatusDot } from "./StatusDot.tsx";

interface ChannelCardProps {
  channel: IMChannel;
  isOpen: boolean;
  onToggle: () => void;
}

export function ChannelCard({ channel, isOpen, onToggle }: ChannelCardProps) {
  const texts = useTexts(imChannelSettingsTexts);
  const editorId = useId();
  const { id, platform, name, enabled, status, authMode, lastError } = channel;
  const sessionCount = useIMChannelStore((state) => state.getSessionsByChannel(id).length);
  return (
    <FoldingCard
      name={name}
      mark={<PlatformBadge platform={platform} />}
      details={
        <span className="flex flex-wrap items-center gap-x-1.5">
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
      }
      labels={texts}
      enabled={enabled}
      onSwitch={() => useIMChannelStore.getState().updateChannel(id, { enabled: !enabled })}
      isOpen={isOpen}
      onPress={onToggle}
      editorId={editorId}
    >
      {status === "error" && lastError && (
        <div className="px-4 pb-3">
          <InlineNotice tone="danger" icon={<TriangleAlert size={15} />}>
            {lastError}
          </InlineNotice>
        </div>
      )}
      <OwnerQuestion channel={channel} />
      {isOpen && <ChannelEditor id={editorId} channel={channel} />}
    </FoldingCard>
  );
}
