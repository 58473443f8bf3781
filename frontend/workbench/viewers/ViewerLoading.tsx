import { LoaderCircle } from "lucide-react";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";

/** Covers a viewer while its document is being read. */
export function ViewerLoading() {
  const { loadingDocument } = useTexts(panelTexts);
  return (
    <div
      role="status"
      className="absolute inset-0 flex items-center justify-center gap-2 bg-surface text-list text-muted"
    >
      <LoaderCircle size={16} className="animate-spin" />
      {loadingDocument}
    </div>
  );
}
