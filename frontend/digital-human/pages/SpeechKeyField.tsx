/*
 * Finds out whether the speech key is missing or was refused, and offers a form to save one.
 * Whether it is missing is read once after mounting and kept locally; a refusal comes from the
 * shared store of the speech gateway. Either is enough to show the form.
 */
import { KeyRound } from "lucide-react";
import { type FormEvent, useEffect, useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import {
  hasSpeechService,
  readSpeechKey,
  saveSpeechKey,
  useSpeechKey,
} from "../../voice/speech/speechGateway.ts";

/**
 * Asks for the key of the speech service, without which the avatar can neither speak nor hear. Shows nothing if the key
 * works or there is no such service.
 */
export function SpeechKeyField() {
  const { gateway: texts } = useTexts(compactPanelTexts);
  const { t } = useI18n();
  const { keyRefusedHint } = useTexts(digitalHumanTexts);
  const isRefused = useSpeechKey((state) => state.isRefused);
  // Starts as false, so that the form does not flash up while the key is still being read. If the
  // reading fails, it stays false.
  const [isMissing, setMissing] = useState(false);
  const [key, setKey] = useState("");
  const [hasFailed, setHasFailed] = useState(false);
  useEffect(() => {
    if (hasSpeechService())
      readSpeechKey().then(
        (known) => setMissing(!known),
        () => {},
      );
  }, []);
  // Must stay below the hooks, which React needs to run in the same order on every render.
  if (!isMissing && !isRefused) return null;
  const save = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and reload the page.
    event.preventDefault();
    // Blanks around a pasted key are dropped, so " abc " is saved as "abc"; with blanks alone the
    // button is disabled. Success clears only `isMissing`, so the form remains for as long as the
    // store reports a refusal. After a failure, its message takes precedence over the other two
    // hints.
    saveSpeechKey(key.trim()).then(
      () => setMissing(false),
      () => setHasFailed(true),
    );
  };
  return (
    <form
      onSubmit={save}
      className="flex flex-wrap items-center gap-3 rounded-card border border-border bg-card px-4 py-3"
    >
      <KeyRound size={18} className="shrink-0 text-accent" />
      <div className="min-w-50 flex-1">
        <h2 className="font-medium text-body">{texts.keyTitle}</h2>
        <p role="status" className={hasFailed ? "text-danger text-list" : "text-list text-secondary"}>
          {hasFailed ? texts.keyFailed : isRefused ? keyRefusedHint : texts.keyHint}
        </p>
      </div>
      <Input
        type="password"
        autoComplete="off"
        aria-label={texts.keyLabel}
        placeholder={texts.keyLabel}
        className="w-50"
        value={key}
        onChange={({ target }) => setKey(target.value)}
      />
      <Button type="submit" variant="outline" className="h-9" disabled={!key.trim()}>
        {t.common.save}
      </Button>
    </form>
  );
}
