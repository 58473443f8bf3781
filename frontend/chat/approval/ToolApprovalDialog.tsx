import {
  ChevronRight,
  ShieldAlert,
  ShieldCheck,
  ShieldX,
  Terminal,
  TriangleAlert,
  Wrench,
} from "lucide-react";
import { AlertDialog as Primitive } from "radix-ui";
import { useEffect, useState, useSyncExternalStore } from "react";
import { productToolName } from "../../../shared/toolNames.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { getFriendlyToolName } from "../../messages/tools/toolNames.ts";
import {
  dismissMissedConfirm,
  getMissedConfirm,
  getPendingConfirm,
  type PendingToolConfirmation,
  resolveConfirm,
  subscribe,
} from "../../run/confirmations/pendingConfirmations.ts";
import { classNames } from "../../shell/classNames.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { getLocale, useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { useFocusReturn } from "../../shell/ui/useFocusReturn.ts";
import { describeOperation } from "./describeOperation.ts";

/** A click or key that was meant for what stood there before must not decide. */
const DECIDABLE_AFTER_MS = 500;

/**
 * Asks about the tool call that waits for approval, whatever conversation it belongs to; when none does, tells of one
 * that nobody has answered in time. Stands once in the window.
 */
export function ToolApprovalDialog() {
  const pending = useSyncExternalStore(subscribe, getPendingConfirm);
  const missed = useSyncExternalStore(subscribe, getMissedConfirm);
  const shown = pending ?? missed;
  return (
    shown && <ApprovalRequest key={`${shown.confirmId} ${!pending}`} request={shown} isMissed={!pending} />
  );
}

function ApprovalRequest({ request, isMissed }: { request: PendingToolConfirmation; isMissed: boolean }) {
  const { t, format } = useI18n();
  const texts = t.chatExtras.permission;
  const canDecide = useIsDecidable();
  const focusReturn = useFocusReturn();
  const { confirmId, conversationId, expiresAt = "" } = request;
  const workingFolder = useChatStore(
    ({ conversationIndex }) => conversationIndex.get(conversationId)?.workspacePath ?? undefined,
  );
  const { title, summary, details, letter, riskNote, raw, rawLabel } = describeOperation(
    request,
    workingFolder,
  );
  const time = new Date(expiresAt).toLocaleTimeString(getLocale());
  const warning = isMissed ? format(texts.missed, { time }) : riskNote;
  const decide = (allowed: boolean) => void resolveConfirm(confirmId, allowed);
  return (
    <Primitive.Root open>
      <Primitive.Portal>
        <Primitive.Overlay className="dialog-scrim fixed inset-0 z-(--tavo-layer-confirmation) flex items-center justify-center bg-[rgb(0_0_0/50%)] p-6">
          <Primitive.Content
            {...focusReturn}
            tabIndex={-1}
            onEscapeKeyDown={(event) => event.preventDefault()}
            onOpenAutoFocus={(event) => {
              event.preventDefault();
              // None of the buttons: who is typing when the dialog opens must not answer it.
              (event.currentTarget as HTMLElement).focus();
            }}
            className={classNames(
              "dialog-panel flex max-h-full max-w-full flex-col overflow-hidden rounded-dialog border border-border bg-card shadow-dialog outline-none",
              letter ? "w-150" : "w-105",
            )}
          >
            <header className="flex items-center gap-2 bg-warning-soft px-5 py-2.5 text-warning">
              <ShieldAlert size={16} />
              <span className="font-semibold text-list">{isMissed ? texts.missedHeader : texts.header}</span>
              <span className="text-note">{texts.smartMode}</span>
            </header>
            <div className="overlay-scroll min-h-0 space-y-3 px-5 pt-4 pb-1">
              <RequestOrigin request={request} hint={isMissed ? texts.missedHint : texts.requestHint} />
              <div>
                <p className="text-muted text-note">{texts.thisOperation}</p>
                <Primitive.Title className="font-semibold text-h3 first-letter:uppercase">
                  {title}
                </Primitive.Title>
                <Primitive.Description className="break-words text-list text-secondary">
                  {summary}
                </Primitive.Description>
              </div>
              {details.length > 0 && (
                <ul className="space-y-1 rounded-row bg-sunken px-3 py-2 text-list text-secondary">
                  {details.map((detail) => (
                    <li key={detail} className="wrap-anywhere">
                      {detail}
                    </li>
                  ))}
                </ul>
              )}
              {warning && (
                <p className="flex gap-2 rounded-row bg-warning-soft px-3 py-2 text-list text-warning">
                  <TriangleAlert size={15} className="mt-0.5 shrink-0" />
                  {warning}
                </p>
              )}
              {letter && (
                <section
                  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls a long mail
                  tabIndex={0}
                  aria-label={texts.mailOp.letter}
                  className="wrap-anywhere max-h-[30vh] select-text overflow-y-auto whitespace-pre-wrap rounded-row border border-border px-3 py-2 text-list"
                >
                  {letter}
                </section>
              )}
              <details className="group text-list">
                <summary className="flex w-fit cursor-pointer list-none items-center gap-1 rounded-badge text-muted hover:text-primary">
                  <ChevronRight
                    size={14}
                    className="transition-transform duration-120 group-open:rotate-90"
                  />
                  {rawLabel}
                </summary>
                <pre className="mt-1.5 max-h-24 select-text overflow-y-auto whitespace-pre-wrap break-all rounded-row bg-sunken px-3 py-2 font-mono text-note">
                  {raw}
                </pre>
              </details>
            </div>
            <footer className="flex items-center justify-end gap-2 px-5 pt-3 pb-4">
              {expiresAt && !isMissed && (
                <p className="min-w-0 flex-1 text-muted text-note">{format(texts.deadline, { time })}</p>
              )}
              {isMissed ? (
                <Button disabled={!canDecide} onClick={() => dismissMissedConfirm(confirmId)}>
                  {texts.noted}
                </Button>
              ) : (
                <>
                  <Button
                    variant="ghost"
                    disabled={!canDecide}
                    className="bg-danger-soft text-danger hover:bg-danger-soft hover:text-danger-hover"
                    onClick={() => decide(false)}
                  >
                    <ShieldX size={15} />
                    {texts.deny}
                  </Button>
                  <Button disabled={!canDecide} onClick={() => decide(true)}>
                    <ShieldCheck size={15} />
                    {texts.allow}
                  </Button>
                </>
              )}
            </footer>
          </Primitive.Content>
        </Primitive.Overlay>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** Which tool asks, and for which conversation when that is not the open one. */
function RequestOrigin({
  request: { toolName, conversationId },
  hint,
}: {
  request: PendingToolConfirmation;
  hint: string;
}) {
  const { t, format } = useI18n();
  const { conversation } = t.chatExtras.permission;
  const title = useChatStore(({ activeConversationId, conversationIndex }) => {
    const entry = conversationIndex.get(conversationId);
    return entry && activeConversationId !== conversationId ? displayTitle(entry) : undefined;
  });
  const Icon = productToolName(toolName) === "run_command" ? Terminal : Wrench;
  return (
    <div className="flex items-center gap-3">
      <span className="grid size-9 shrink-0 place-items-center rounded-row bg-sunken text-secondary">
        <Icon size={17} />
      </span>
      <div className="min-w-0">
        <p className="font-medium text-list first-letter:uppercase">{getFriendlyToolName(toolName)}</p>
        <p className="text-muted text-note">{hint}</p>
        {title && <p className="truncate text-muted text-note">{format(conversation, { title })}</p>}
      </div>
    </div>
  );
}

function useIsDecidable(): boolean {
  const [isDecidable, setIsDecidable] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsDecidable(true), DECIDABLE_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  return isDecidable;
}
