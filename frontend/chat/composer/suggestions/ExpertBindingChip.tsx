import { X } from "lucide-react";
import { useShallow } from "zustand/react/shallow";
import { createExpertConversationMode } from "../../../../shared/run.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { AgentAvatar } from "../../../messages/subagents/AgentAvatar.tsx";
import { useI18n } from "../../../shell/i18n/language.ts";
import { useExpert } from "../../useExpert.ts";

/**
 * Sets the expert who answers the conversation from now on; with null it is the general assistant. Without a
 * conversation this holds for the next new one.
 */
export function bindExpert(conversationId: string | null, name: string | null): void {
  const { setPendingAgent, setConversationExecutionMode } = useChatStore.getState();
  if (conversationId === null) setPendingAgent(name);
  else
    setConversationExecutionMode(
      conversationId,
      name ? createExpertConversationMode(name, name) : { kind: "general" },
    );
}

export function ExpertBindingChip({
  conversationId,
  disabled,
}: {
  conversationId: string | null;
  disabled: boolean;
}) {
  const { t, format } = useI18n();
  const texts = t.chatExtras.composer;
  const [bound, nameThen] = useChatStore(
    useShallow(({ pendingAgentName, conversationIndex }) => {
      if (conversationId === null) return [pendingAgentName];
      const mode = conversationIndex.get(conversationId)?.executionMode;
      return mode?.kind === "expert" ? [mode.expertId, mode.expertName] : [null];
    }),
  );
  const expert = useExpert(bound ?? null);
  if (!bound) return null;
  const name = expert?.name ?? nameThen ?? bound;
  return (
    <span
      title={format(texts.expertBoundTitle, { name })}
      // In a narrow composer this chip's label gets shorter before the other controls do.
      className="group mx-0.5 flex h-7 min-w-7 max-w-44 shrink-20 @min-[531px]:min-w-9 items-center gap-1 rounded-row bg-accent-soft px-1 font-medium text-accent text-list"
    >
      <button
        type="button"
        disabled={disabled}
        title={texts.expertUnbindTitle}
        aria-label={format(texts.expertUnbindAria, { name })}
        onClick={() => bindExpert(conversationId, null)}
        className="grid shrink-0 place-items-center rounded-badge *:col-start-1 *:row-start-1 *:transition-opacity *:duration-120"
      >
        <AgentAvatar
          size="xs"
          name={name}
          avatar={expert?.avatar}
          className={disabled ? "" : "group-focus-within:opacity-0 group-hover:opacity-0"}
        />
        {!disabled && (
          <X size={14} className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100" />
        )}
      </button>
      <span className="@max-[530px]:hidden mr-1 truncate">{name}</span>
    </span>
  );
}
