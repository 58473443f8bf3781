import { useMemo } from "react";
import type { ApprovalSubject, AskedMail } from "../../../shared/runEvents.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { ChatScopeContext, useChatScope } from "../../messages/chatScope.ts";
import { FileChip } from "../../messages/files/FileChip.tsx";
import { openInProgram } from "../../messages/files/openFile.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, getI18n, useI18n } from "../../shell/i18n/language.ts";
import { columnsApart } from "../../shell/ui/columnsApart.tsx";
import { Warning } from "./Warning.tsx";

type Subject = Extract<ApprovalSubject, { kind: "mails" }>;

const MAX_NAMED_PEOPLE = 3;

/** The question's title: "First mail to …", or what else is special about the mails. */
export function mailsTitle({ newPeople, isOutreach }: Subject): string {
  const { first, firstToMany, next, nextToMany, shared, separator } = getI18n().chatExtras.permission.mailOp;
  if (newPeople.length === 0) return shared;
  const names = newPeople.slice(0, MAX_NAMED_PEOPLE).join(separator);
  const others = newPeople.length - MAX_NAMED_PEOPLE;
  const [toFew, toMany] = isOutreach ? [next, nextToMany] : [first, firstToMany];
  return format(others > 0 ? toMany : toFew, { names, others });
}

/** Shows each mail in full, exactly as it would be sent. */
export function AskedMails({ subject, conversationId }: { subject: Subject; conversationId: string }) {
  const workspacePath = useChatStore(
    ({ conversationIndex }) => conversationIndex.get(conversationId)?.workspacePath ?? null,
  );
  const scope = useMemo(
    () => ({ conversationId, workspacePath, outputsRev: 0 }),
    [conversationId, workspacePath],
  );
  const { newPeople, mails } = subject;
  return (
    <ChatScopeContext value={scope}>
      <ol className="divide-y divide-border">
        {mails.map((mail, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it is
          <li key={place} className="pb-4">
            <Mail
              mail={mail}
              newPeople={newPeople}
              place={mails.length > 1 ? `${place + 1}/${mails.length}` : ""}
            />
          </li>
        ))}
      </ol>
    </ChatScopeContext>
  );
}

function Mail({ mail, newPeople, place }: { mail: AskedMail; newPeople: string[]; place: string }) {
  const { t } = useI18n();
  const { to, separator, noSubject, sharedWarning } = t.chatExtras.permission.mailOp;
  const { recipients, subject, text, attachments, isShared } = mail;
  return (
    <>
      <header className="sticky top-0 z-1 bg-card pt-3 pb-1">
        <div className="flex gap-3 text-list text-muted">
          <p className="wrap-anywhere max-h-20 min-w-0 flex-1 overflow-y-auto">
            {to}
            {recipients.map((address, index) => (
              <span key={address}>
                {index > 0 && separator}
                <span
                  className={classNames(
                    (isShared || newPeople.includes(address)) && "font-medium text-primary",
                  )}
                >
                  {address}
                </span>
              </span>
            ))}
          </p>
          <span className="tabular-nums">{place}</span>
        </div>
        <h3 className="wrap-anywhere font-semibold">{subject || noSubject}</h3>
      </header>
      {isShared && <Warning>{sharedWarning}</Warning>}
      <p className="wrap-anywhere mt-2 select-text whitespace-pre-wrap">{columnsApart(text)}</p>
      {attachments.length > 0 && (
        <ul className="mt-3 space-y-2 [&_.file-chip]:max-w-full">
          {attachments.map(({ path, opening }) => (
            <li key={path}>
              <Attachment path={path} />
              {opening && <p className="mt-0.5 truncate text-muted text-note">{opening}</p>}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/** Opens the file in its own program, such as Excel: this dialog covers the place where the chat would show it. */
function Attachment({ path }: { path: string }) {
  const { t } = useI18n();
  const scope = useChatScope();
  return (
    <FileChip path={path} title={t.chat.openWithDefaultApp} onPress={() => void openInProgram(path, scope)} />
  );
}
