import { ExternalLink, FolderOpen, type LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { handleOpenWithDefaultApp, handleRevealInFolder } from "../preview/openOutside.ts";

interface ViewerNoticeProps {
  icon: LucideIcon;
  /** Without a path the notice has no buttons. */
  filePath: string | undefined;
  /** Why the file is not shown, in a sentence. */
  title: string;
  /** What went wrong, as the failure tells it. */
  detail?: string;
  /** The label of the button that opens the file, if it names a program such as Word. */
  openLabel?: string;
  /** A further button, before those that open the file and show it in its folder. */
  action?: ReactNode;
}

/** Stands in the place of a document that cannot be shown here. The user can still open or find the file. */
export function ViewerNotice({ icon: Icon, filePath, title, detail, openLabel, action }: ViewerNoticeProps) {
  return (
    <div
      role="status"
      className="flex size-full flex-col items-center justify-center gap-1 overflow-auto px-6 py-10 text-center"
    >
      <span className="mb-3 flex size-14 shrink-0 items-center justify-center rounded-sheet bg-sunken text-muted">
        <Icon size={26} strokeWidth={1.6} />
      </span>
      {filePath && (
        <p title={filePath} className="max-w-full truncate font-medium text-primary">
          {baseName(filePath)}
        </p>
      )}
      <p className="max-w-96 text-balance text-list text-secondary">{title}</p>
      {detail && <p className="wrap-anywhere max-w-96 text-balance text-muted text-note">{detail}</p>}
      {filePath && <FileButtons filePath={filePath} openLabel={openLabel} action={action} />}
    </div>
  );
}

function FileButtons({
  filePath,
  openLabel,
  action,
}: Pick<ViewerNoticeProps, "openLabel" | "action"> & { filePath: string }) {
  const { openWithDefaultApp, showInFinder } = useTexts(panelTexts);
  return (
    <div className="mt-4 flex flex-wrap justify-center gap-2">
      {action}
      <Button variant="outline" size="sm" onClick={() => handleOpenWithDefaultApp(filePath)}>
        <ExternalLink size={14} />
        {openLabel ?? openWithDefaultApp}
      </Button>
      <Button variant="ghost" size="sm" onClick={() => handleRevealInFolder(filePath)}>
        <FolderOpen size={14} />
        {showInFinder}
      </Button>
    </div>
  );
}
