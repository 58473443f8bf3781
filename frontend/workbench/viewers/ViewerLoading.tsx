import { LoaderCircle } from "lucide-react";
import { useContext, useLayoutEffect } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { noteOpening, OpenedFile } from "../preview/unfinishedOpening.ts";

/** Covers a viewer while its document is being read. */
export function ViewerLoading() {
  const { loadingDocument } = useTexts(panelTexts);
  const file = useContext(OpenedFile);
  useLayoutEffect(() => (file === undefined ? undefined : noteOpening(file)), [file]);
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
