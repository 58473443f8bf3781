/*
 * Lists all messages in a dialog that the parent opens and closes. Each one is drawn by
 * `PresentedMessage` without `opensAtWork`, so the remarks made during work aren't requested here.
 */
import { Dialog as Primitive } from "radix-ui";
import { useCallback } from "react";
import type { ChatMessage } from "../../../../shared/conversation.ts";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { DialogCloseButton, DialogFrame } from "../../../shell/ui/Dialog.tsx";
import { PresentedMessage } from "./PresentedMessage.tsx";

interface TaskDetailsProps {
  open: boolean;
  onClose: () => void;
  messages: readonly ChatMessage[];
  shownText?: ((text: string) => string) | undefined;
}

/** A dialog with the whole conversation. The user can also close it by saying "close". */
export function TaskDetails({ open, onClose, messages, shownText }: TaskDetailsProps) {
  const { chat: texts } = useTexts(marlunTexts);
  // Begin with the latest request, which interests the visitor at the screen. Earlier ones are above it.
  const showLatest = useCallback((list: HTMLElement | null) => {
    // React calls this with the list when it is mounted and with null when it is removed. The
    // empty dependency list keeps the function the same between renders; a new one each time would
    // scroll the reader back whenever a message changes. The search relies on the turns being
    // direct children of the list.
    const request = [...(list?.children ?? [])].findLast((turn) => turn.matches("[data-role=user]"));
    // `scroll-pt-7` on the list leaves a gap above the request. Without a request, nothing
    // scrolls.
    request?.scrollIntoView({ block: "start" });
  }, []);
  return (
    <DialogFrame open={open} onClose={onClose} className="dark size-full max-w-[1400px] text-primary">
      <header className="flex items-center gap-5 border-border border-b px-8 py-5">
        <Primitive.Title className="font-semibold text-[32px]">{texts.detailTitle}</Primitive.Title>
        <p className="flex-1 text-[24px] text-muted">
          {format(texts.messageCount, { count: messages.length })}
        </p>
        <DialogCloseButton className="size-14 [&_svg]:size-8" />
      </header>
      <div ref={showLatest} className="overlay-scroll min-h-0 flex-1 scroll-pt-7 space-y-10 px-8 py-7">
        {messages.map((message) => (
          <PresentedMessage key={message.id} message={message} shownText={shownText} />
        ))}
      </div>
    </DialogFrame>
  );
}
