/*
 * Draws one card in two variants: with isMissing it only explains, otherwise it also holds a
 * password form for the key. The typed key lives in local state until submit, when it goes trimmed
 * to panel.saveKey; a rejected promise turns the hint line into the failure text. The card does
 * not close itself after a successful save, so whoever renders it decides when it goes.
 */
import { KeyRound, MicOff } from "lucide-react";
import { type FormEvent, useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import type { CompactPanel } from "./CompactPanel.ts";

/** Says that the speech service has no address, or asks the user for its key. */
export function GatewaySetup({ panel, isMissing }: { panel: CompactPanel; isMissing: boolean }) {
  const { gateway: texts } = useTexts(compactPanelTexts);
  const [key, setKey] = useState("");
  const [hasFailed, setHasFailed] = useState(false);
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page again.
    event.preventDefault();
    // Back to the hint first, so that a second failure changes the status line again.
    setHasFailed(false);
    // Only a rejection is handled here: after a successful save the field keeps its text.
    panel.saveKey(key.trim()).catch(() => setHasFailed(true));
  };
  const Icon = isMissing ? MicOff : KeyRound;
  return (
    <section className="voice-enter flex w-full max-w-220 flex-wrap items-center gap-4 rounded-[20px] border border-border-strong bg-card px-5 py-4 shadow-menu">
      <Icon size={24} className="shrink-0 text-accent" />
      <div className="min-w-60 flex-1">
        <h2 className="font-semibold text-[18px]">{isMissing ? texts.missingTitle : texts.keyTitle}</h2>
        <p className={hasFailed ? "text-body text-danger" : "text-body text-secondary"} role="status">
          {isMissing ? texts.missingHint : hasFailed ? texts.keyFailed : texts.keyHint}
        </p>
      </div>
      {!isMissing && (
        <form className="flex items-center gap-2" onSubmit={save}>
          <Input
            type="password"
            autoComplete="off"
            aria-label={texts.keyLabel}
            placeholder={texts.keyLabel}
            className="h-11 w-64"
            value={key}
            onChange={({ target }) => setKey(target.value)}
          />
          <Button type="submit" className="h-11 px-5 text-h3" disabled={!key.trim()}>
            {texts.keySave}
          </Button>
        </form>
      )}
    </section>
  );
}
