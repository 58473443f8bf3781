/*
 * Loads the persona text and offers it in an editor that saves by itself. The outer component
 * handles loading, failure and retry, and mounts the editor only once a text has arrived, so the
 * editor can take it as its starting value. From then on the editor owns the text and passes each
 * change to useSoulAutosave, whose status and failure it displays.
 */
import { useCallback, useEffect, useState } from "react";
import { SettingsSectionHeader } from "../../settings/views/SettingsSectionHeader.tsx";
import { useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { soulTexts } from "../../shell/i18n/texts/memory.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { Spinner } from "../Spinner.tsx";
import { DEFAULT_SOUL_TEMPLATE } from "./defaultSoul.ts";
import { ErrorNotice } from "./rows.tsx";
import { loadSoul } from "./soulFile.ts";
import { useSoulAutosave } from "./useSoulAutosave.ts";

/** Only a recommendation: a longer persona is saved in full. */
const ADVISED_LENGTH = 2_000;

export default function SoulSection() {
  const { t } = useI18n();
  const texts = useTexts(soulTexts);
  // With both fields undefined, the text is still loading. An empty `stored` is a valid answer,
  // which is why the checks below compare with undefined.
  const [{ stored, failure }, setLoaded] = useState<{ stored?: string; failure?: string }>({});
  // The braces matter: the function doubles as the effect, so it must not return the promise.
  const load = useCallback(() => {
    loadSoul().then(
      (text) => setLoaded({ stored: text }),
      (error) => setLoaded({ failure: failureText(error) }),
    );
  }, []);
  useEffect(load, [load]);
  return (
    <section className="space-y-5">
      <SettingsSectionHeader title={t.sidebar.soulTitle} description={texts.subtitle} />
      {stored !== undefined ? (
        <SoulEditor stored={stored} />
      ) : failure !== undefined ? (
        <ErrorState title={texts.loadFailed} detail={failure} onRetry={load} />
      ) : (
        <Spinner label={t.common.loading} className="py-16" />
      )}
    </section>
  );
}

function SoulEditor({ stored }: { stored: string }) {
  const { t } = useI18n();
  const texts = useTexts(soulTexts);
  // An empty stored text is shown as the template. The autosave hook still gets the stored text
  // itself, and the template is not passed on as a change.
  const [text, setText] = useState(stored || DEFAULT_SOUL_TEMPLATE);
  const [isAsking, setAsking] = useState(false);
  const { status, failure, saveSoon, restore } = useSoulAutosave(stored);
  // Ordinary typing is not reported as unsaved, since the autosave takes care of it. Only a failed
  // save leaves text that could be lost.
  useUnsavedEdits("persona", failure !== undefined);

  // Keeps the text on screen and the text being saved the same. Typing passes `saveSoon` and the
  // confirmed reset passes `restore`, so both take the same path.
  function change(changed: string, save: (text: string) => unknown) {
    setText(changed);
    save(changed);
  }

  // The counter uses `length`, which counts UTF-16 units, so many emoji count as two. At 2000 it
  // keeps its normal colour, at 2001 it turns red, and typing goes on either way. The restore
  // button is hidden while the text equals the template.
  return (
    <div className="space-y-2">
      {failure !== undefined && (
        <ErrorNotice>
          <p className="font-medium">{texts.saveFailed}</p>
          {failure}
        </ErrorNotice>
      )}
      <div className="rounded-card border border-border-strong bg-card outline-accent has-focus-visible:outline-2">
        <textarea
          aria-label={t.sidebar.soulTitle}
          placeholder={texts.placeholder}
          value={text}
          spellCheck={false}
          onChange={({ target }) => change(target.value, saveSoon)}
          className="block h-[max(16rem,100vh-19rem)] min-h-40 w-full resize-y rounded-card px-4 py-3 text-body leading-[1.7] outline-none placeholder:text-muted"
        />
        <p className="flex justify-end gap-3 border-border border-t px-4 py-1.5 text-muted text-note tabular-nums">
          <span role="status">{status !== "idle" && texts[status]}</span>
          <span className={text.length > ADVISED_LENGTH ? "text-danger" : undefined}>
            {`${text.length} / ${ADVISED_LENGTH}`}
          </span>
        </p>
      </div>
      <div className="flex h-7 items-center justify-between text-muted text-note">
        {texts.filePath}
        {text !== DEFAULT_SOUL_TEMPLATE && (
          <Button variant="ghost" size="sm" onClick={() => setAsking(true)}>
            {texts.restore}
          </Button>
        )}
      </div>
      <ConfirmDialog
        open={isAsking}
        variant="danger"
        title={texts.restoreConfirmTitle}
        message={texts.restoreConfirmMessage}
        confirmText={t.common.confirm}
        cancelText={t.common.cancel}
        onConfirm={() => {
          // The dialog closes without waiting for the save. If that fails, the notice above the
          // text box says so.
          setAsking(false);
          change(DEFAULT_SOUL_TEMPLATE, restore);
        }}
        onCancel={() => setAsking(false)}
      />
    </div>
  );
}
