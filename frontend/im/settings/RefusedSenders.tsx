import { UserPlus, X } from "lucide-react";
import { formatCoarseRelativeTime } from "../../messages/user/relativeTime.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, RefusedSender } from "../store/IMChannel.ts";

const SHOWN_FOLDED = 2;

/** Who has written to the bot without being let in, each with his last words. */
export function RefusedSenders({ channel, isOpen }: { channel: IMChannel; isOpen: boolean }) {
  const { format } = useI18n();
  const texts = useTexts(imChannelSettingsTexts);
  const { id, refused = [], allowedUsers } = channel;
  if (refused.length === 0) return null;
  const settle = ({ senderId }: RefusedSender, patch: Partial<IMChannel> = {}) =>
    useIMChannelStore
      .getState()
      .updateChannel(id, { refused: refused.filter((one) => one.senderId !== senderId), ...patch });
  const shown = isOpen ? refused : refused.slice(0, SHOWN_FOLDED);
  return (
    <section className="px-4 pb-3">
      <h3 className="text-muted text-note">{format(texts.refused, { count: refused.length })}</h3>
      <ul className="mt-1 space-y-1">
        {shown.map((sender) => {
          const name = sender.senderName || sender.senderId;
          return (
            <li
              key={sender.senderId}
              className="flex items-center gap-2 rounded-row border border-border py-1 pr-1 pl-3 text-list"
            >
              <div className="min-w-0 flex-1">
                <p className="truncate" title={sender.senderId}>
                  <span className="font-medium">{name}</span>
                  <span className="ml-2 text-muted text-note">{formatCoarseRelativeTime(sender.time)}</span>
                </p>
                <p className="line-clamp-2 wrap-anywhere text-secondary">{sender.text}</p>
              </div>
              <Button
                variant="ghost"
                aria-label={format(texts.allowSender, { name })}
                onClick={() => settle(sender, { allowedUsers: [...allowedUsers, sender.senderId] })}
              >
                <UserPlus size={15} />
                {texts.allow}
              </Button>
              <IconButton label={format(texts.removeId, { id: name })} onClick={() => settle(sender)}>
                <X size={15} />
              </IconButton>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
