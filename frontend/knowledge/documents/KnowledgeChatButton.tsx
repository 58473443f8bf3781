import { MessageSquarePlus } from "lucide-react";
import type { ComposerKnowledgeReference } from "../../conversations/chat/pendingInput.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { addToChat } from "../knowledgeStore.ts";

interface KnowledgeChatButtonProps extends Omit<ComposerKnowledgeReference, "rootPath"> {
  compact?: boolean;
  tabIndex?: number;
}

/**
 * Adds a page or folder to a chat. The button lies at the right edge of a row with the class "group", and is seen only
 * while the pointer is on that row or the button has the focus.
 */
export function KnowledgeChatButton({ compact, tabIndex, ...reference }: KnowledgeChatButtonProps) {
  const texts = useTexts(knowledgeBaseTexts).local;
  const label = reference.kind === "directory" ? texts.addToChatDirectory : texts.addToChatItem;
  return (
    <button
      type="button"
      tabIndex={tabIndex}
      title={texts.addToChat}
      aria-label={format(label, { title: reference.title })}
      className={classNames(
        "absolute grid place-items-center rounded-badge bg-card text-secondary opacity-0 ring-1 ring-border hover:text-accent focus-visible:opacity-100 group-hover:opacity-100",
        compact ? "top-0.75 right-0.75 size-6" : "top-1.5 right-1.5 size-7",
      )}
      onClick={(event) => {
        event.stopPropagation();
        addToChat(reference);
      }}
    >
      <MessageSquarePlus size={compact ? 13 : 15} />
    </button>
  );
}
