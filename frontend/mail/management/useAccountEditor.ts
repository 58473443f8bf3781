import { useEffect, useState } from "react";
import type { MailAccountView, MailTestResult } from "../../../shared/mail.ts";
import { useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { emailAccountTexts } from "../../shell/i18n/texts/emailAccounts.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { mail } from "../api/mail.ts";
import { loadAccounts, useMailPageStore } from "../mailPageStore.ts";
import { type AccountDraft, accountDraft, accountInput, NEW_ACCOUNT } from "./accountDraft.ts";

/** The messages shown after an action, each on a line of its own. */
export type Outcome = { ok: boolean; text: string }[];

/** What the user does with his mail accounts. The accounts themselves are in `useMailPageStore`. */
export function useAccountEditor() {
  // If there is no account yet, the form for a new one is open from the start.
  const [form, setForm] = useState(() =>
    useMailPageStore.getState().accounts?.length === 0 ? NEW_ACCOUNT : undefined,
  );
  const [hasEdits, setHasEdits] = useState(false);
  useUnsavedEdits("mail-account", form !== undefined && hasEdits);
  const [outcome, setOutcome] = useState<Outcome>([]);
  const [isSaving, setSaving] = useState(false);
  const [testingId, setTestingId] = useState<string>();
  const [importable, setImportable] = useState(0);

  useEffect(() => {
    void loadAccounts();
    mail.migration.status().then(
      ({ migrated, candidates }) => setImportable(migrated ? 0 : candidates),
      (error) => setOutcome([{ ok: false, text: failureText(error) }]),
    );
  }, []);

  async function run(work: () => Promise<Outcome>): Promise<void> {
    setOutcome([]);
    const result = await work().catch((error) => [{ ok: false, text: failureText(error) }]);
    await loadAccounts();
    setOutcome(result);
  }

  async function runSaving(work: () => Promise<Outcome>): Promise<void> {
    setSaving(true);
    await run(work);
    setSaving(false);
  }

  async function saveAndTest(draft: AccountDraft): Promise<Outcome> {
    const texts = getTexts(emailAccountTexts);
    if (!draft.email.trim()) throw new Error(texts.emailRequired);
    const saved = await mail.accounts.save(accountInput(draft));
    // The form takes over the id of the new account. Without it, every further attempt would add another account.
    setForm({ ...accountDraft(saved), credential: draft.credential });
    setHasEdits(false);
    const result = saved.hasCredential ? await mail.accounts.test(saved.id) : undefined;
    if (result?.ok !== false) setForm(undefined);
    return result ? linesOf(result) : [{ ok: true, text: texts.draftSaved }];
  }

  return {
    form,
    outcome,
    isSaving,
    testingId,
    importable,
    changeForm(draft: AccountDraft): void {
      setForm(draft);
      setHasEdits(true);
    },
    /** Shows the form with this draft. Without a draft it closes the form. */
    showForm(draft?: AccountDraft): void {
      setForm(draft);
      setHasEdits(false);
      setOutcome([]);
    },
    save: (draft: AccountDraft) => runSaving(() => saveAndTest(draft)),
    async test({ id }: MailAccountView): Promise<void> {
      setTestingId(id);
      await run(async () => linesOf(await mail.accounts.test(id)));
      setTestingId((testing) => (testing === id ? undefined : testing));
    },
    remove: ({ id }: MailAccountView) => run(() => mail.accounts.remove(id).then(() => [])),
    importLegacy: () =>
      runSaving(async () => {
        const { length: count } = await mail.migration.import();
        setImportable(0);
        setForm(undefined);
        return [{ ok: true, text: format(getTexts(emailAccountTexts).imported, { count }) }];
      }),
  };
}

function linesOf({ imap, smtp }: MailTestResult): Outcome {
  const { testLine, signedIn } = getTexts(emailAccountTexts);
  return Object.entries({ IMAP: imap, SMTP: smtp }).flatMap(([protocol, test]) =>
    test
      ? {
          ok: test.ok,
          text: format(testLine, { protocol, message: test.ok ? signedIn : failureInWords(test) }),
        }
      : [],
  );
}
