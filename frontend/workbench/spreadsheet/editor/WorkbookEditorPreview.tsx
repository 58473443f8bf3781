import { Check, LoaderCircle, Save } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useTexts } from "../../../shell/i18n/language.ts";
import { panelTexts } from "../../../shell/i18n/texts/panel.ts";
import { spreadsheetTexts } from "../../../shell/i18n/texts/spreadsheet.ts";
import { showFailure } from "../../../shell/toasts/showFailure.ts";
import { IconButton } from "../../../shell/ui/IconButton.tsx";
import { NoticeLine } from "../../preview/NoticeLine.tsx";
import { useHasUnsavedWork } from "../../preview/unsavedWork.ts";
import type { DocumentViewerProps } from "../../viewers/DocumentViewer.ts";
import { ViewerLoading } from "../../viewers/ViewerLoading.tsx";
import { tellWhatIsNotSaved } from "./notices.ts";
import { OpenWorkbook } from "./OpenWorkbook.ts";

const SAVED_MARK_MS = 2200;

interface WorkbookEditorPreviewProps extends DocumentViewerProps {
  /** Not needed for a workbook that was left with unsaved changes. */
  bytes: Uint8Array | undefined;
  onFailure: (error: unknown) => void;
}

/** A workbook in its editor, which stays white in both themes like the paper that it is printed on. */
export function WorkbookEditorPreview(properties: WorkbookEditorPreviewProps) {
  const { filePath, version, bytes, headerActions, onSaved, onFailure } = properties;
  const { whatIsSaved, tooLargeToSave } = useTexts(spreadsheetTexts);
  const host = useRef<HTMLDivElement>(null);
  const [workbook, setWorkbook] = useState<OpenWorkbook>();
  // The newest ones, without loading the workbook anew for them.
  const callbacks = useRef({ version, onFailure });
  callbacks.current = { version, onFailure };

  useEffect(() => {
    if (!host.current) return;
    const unsaved = OpenWorkbook.unsaved(filePath);
    const opened = unsaved ?? new OpenWorkbook(filePath, callbacks.current.version);
    let hasGone = false;
    opened.show(host.current);
    if (unsaved) setWorkbook(unsaved);
    else if (bytes) {
      opened.load(bytes).then(
        () => !hasGone && setWorkbook(opened),
        (error) => !hasGone && callbacks.current.onFailure(error),
      );
    }
    return () => {
      hasGone = true;
      setWorkbook(undefined);
      opened.leave();
    };
  }, [filePath, bytes]);

  return (
    <div className="flex size-full flex-col bg-white">
      {headerActions &&
        createPortal(<SaveButton filePath={filePath} workbook={workbook} onSaved={onSaved} />, headerActions)}
      {workbook?.isReadOnly && <NoticeLine>{tooLargeToSave}</NoticeLine>}
      <div ref={host} className="relative min-h-0 flex-1">
        {!workbook && <ViewerLoading />}
      </div>
      <p className="shrink-0 border-border border-t bg-surface px-3 py-1 text-muted text-note">
        {whatIsSaved}
      </p>
    </div>
  );
}

interface SaveButtonProps extends Pick<DocumentViewerProps, "filePath" | "onSaved"> {
  workbook: OpenWorkbook | undefined;
}

function SaveButton({ filePath, workbook, onSaved }: SaveButtonProps) {
  const texts = useTexts(spreadsheetTexts);
  const { save } = useTexts(panelTexts);
  const isDirty = useHasUnsavedWork(filePath);
  const [state, setState] = useState<"idle" | "saving" | "saved">("idle");

  useEffect(() => {
    if (state !== "saved") return;
    const timer = setTimeout(() => setState("idle"), SAVED_MARK_MS);
    return () => clearTimeout(timer);
  }, [state]);

  const saveWorkbook = async () => {
    if (!workbook) return;
    setState("saving");
    try {
      const saved = await workbook.save();
      setState(saved ? "saved" : "idle");
      if (!saved) return;
      onSaved(saved.version);
      if (saved.leavesChanges) tellWhatIsNotSaved(filePath);
    } catch (error) {
      setState("idle");
      showFailure(save.failed, error);
    }
  };

  return (
    <IconButton
      label={{ idle: texts.save, saving: texts.saving, saved: texts.saved }[state]}
      size="icon-xs"
      variant={isDirty && state === "idle" ? "default" : "ghost"}
      disabled={!workbook || workbook.isReadOnly || state === "saving"}
      onClick={() => void saveWorkbook()}
    >
      {state === "idle" && <Save size={15} />}
      {state === "saving" && <LoaderCircle size={15} className="animate-spin" />}
      {state === "saved" && <Check size={15} className="text-success" />}
    </IconButton>
  );
}
