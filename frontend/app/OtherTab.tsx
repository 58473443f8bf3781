import { Copy } from "lucide-react";
import { useTexts } from "../shell/i18n/language.ts";
import { webModeTexts } from "../shell/i18n/texts/webMode.ts";
import { EmptyState } from "../shell/ui/EmptyState.tsx";

/** Shown while the program is open in another tab of the browser: two would run each scheduled task twice. */
export function OtherTab() {
  const { otherTab, otherTabHint } = useTexts(webModeTexts);
  return (
    <div className="flex h-full bg-canvas">
      <EmptyState fillsPage icon={<Copy size={22} />} title={otherTab} hint={otherTabHint} />
    </div>
  );
}
