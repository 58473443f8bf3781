import { Check, ChevronRight, Rocket, ShieldCheck, TriangleAlert, X } from "lucide-react";
import { Dialog, RadioGroup } from "radix-ui";
import { useState } from "react";
import { MOST_OUTREACH_COMPANIES, type OutreachSendMode } from "../../../shared/leads/outreach.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogFrame } from "../../shell/ui/Dialog.tsx";
import { FailureLine } from "../controls.tsx";
import { type SingleCompany, useLeadPageStore } from "../leadPageStore.ts";
import { countOf } from "../list/selection.ts";
import { withCount } from "../vocabulary.ts";
import { createSelectionAndDevelop } from "./startOutreach.ts";

const CHOICES = [
  {
    mode: "review_first",
    icon: ShieldCheck,
    hint: "reviewFirstHint",
    look: "aria-checked:border-accent aria-checked:bg-accent-soft aria-checked:text-accent",
  },
  {
    mode: "auto_send_safe",
    icon: TriangleAlert,
    hint: "autoSendSafeHint",
    look: "aria-checked:border-warning aria-checked:bg-warning-soft aria-checked:text-warning",
  },
] as const;

/** Mounted anew each time it opens, so it always starts with the safe choice: the user reviews each mail. */
export function LeadOutreachSetupDialog({ single }: { single?: SingleCompany }) {
  const { outreachSetup: texts, sendMode: modeNames, common } = useTexts(leadTexts);
  const companyCount = useLeadPageStore((state) => (single ? 1 : countOf(state.selection, state.total)));
  const isTooMany = companyCount > MOST_OUTREACH_COMPANIES;
  const error = useLeadPageStore((state) => state.error);
  const [sendMode, setSendMode] = useState<OutreachSendMode>("review_first");
  const [loading, setLoading] = useState(false);
  const close = () => {
    if (!loading) useLeadPageStore.setState({ outreachSetup: undefined });
  };
  const start = async () => {
    setLoading(true);
    await createSelectionAndDevelop(sendMode, single);
    setLoading(false);
  };
  return (
    <DialogFrame open isDescribed staysOnOutsidePress className="w-130" onClose={close}>
      <header className="flex items-start gap-3 px-5 pt-4 pb-2">
        <div className="flex-1">
          <Dialog.Title className="font-semibold text-h3 leading-7">{texts.title}</Dialog.Title>
          <Dialog.Description className="text-list text-muted">
            {withCount(texts.subtitle, companyCount)}
            {isTooMany && (
              <span className="block text-warning">{withCount(texts.tooMany, MOST_OUTREACH_COMPANIES)}</span>
            )}
          </Dialog.Description>
        </div>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label={common.close}
          className="-mr-1.5"
          disabled={loading}
          onClick={close}
        >
          <X size={16} />
        </Button>
      </header>
      <div className="overlay-scroll min-h-0 space-y-2 px-5 pt-1 pb-5">
        <h3 className="font-medium text-list">{texts.sendModeQuestion}</h3>
        <RadioGroup.Root
          aria-label={texts.sendModeQuestion}
          className="grid gap-2"
          value={sendMode}
          onValueChange={(mode) => setSendMode(mode as OutreachSendMode)}
        >
          {CHOICES.map(({ mode, icon: Icon, hint, look }) => (
            <RadioGroup.Item
              key={mode}
              value={mode}
              className={`flex gap-3 rounded-card border border-border-strong p-3 text-left text-muted ${look}`}
            >
              <span className="mt-0.5 grid size-4.5 shrink-0 place-items-center rounded-full border border-current">
                {mode === sendMode && <Check size={12} strokeWidth={3} />}
              </span>
              <span className="flex-1">
                <span className="flex items-center gap-2 font-medium text-primary">
                  {modeNames[mode]}
                  {mode === "review_first" && <Badge tone="success">{texts.recommended}</Badge>}
                </span>
                <span className="mt-0.5 block text-list text-secondary">{texts[hint]}</span>
              </span>
              <Icon size={18} className="shrink-0" />
            </RadioGroup.Item>
          ))}
        </RadioGroup.Root>
        {sendMode === "auto_send_safe" && (
          <details className="group text-list text-secondary">
            <summary className="flex w-fit cursor-pointer items-center gap-1 rounded-badge py-1">
              <ChevronRight size={14} className="transition-transform duration-120 group-open:rotate-90" />
              {texts.viewAutoRules}
            </summary>
            {[texts.rule1, texts.rule2, texts.rule3, texts.rule4].map((rule) => (
              <p key={rule} className="py-0.5 pl-4.5">
                • {rule}
              </p>
            ))}
          </details>
        )}
        <FailureLine message={error} />
      </div>
      <footer className="flex justify-end gap-2 border-border border-t px-5 py-3">
        <Button variant="ghost" disabled={loading} onClick={close}>
          {common.cancel}
        </Button>
        <Button disabled={loading || isTooMany} onClick={start}>
          <Rocket size={14} />
          {loading ? texts.creating : texts.start}
        </Button>
      </footer>
    </DialogFrame>
  );
}
