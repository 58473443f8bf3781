import { useI18n } from "../../shell/i18n/language.ts";
import { AgentAvatar } from "./AgentAvatar.tsx";

/** Says above an answer which expert has given it. */
export function ExpertAttribution({
  expert: { name, avatar },
}: {
  expert: { name: string; avatar: string };
}) {
  const { t } = useI18n();
  return (
    <div className="expert-attribution mb-3 flex select-none items-center gap-2">
      <AgentAvatar
        name={name}
        avatar={avatar}
        size="xs"
        className="size-6 rounded-full ring-1 ring-accent/30"
      />
      <span className="truncate font-semibold text-list">{name}</span>
      <span className="shrink-0 rounded-full bg-accent-soft px-2 text-accent text-note">
        {t.chatExtras.expert.badge}
      </span>
    </div>
  );
}
