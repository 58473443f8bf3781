import { ExternalLink, FileText } from "lucide-react";
import type { ReactNode } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import { openPath } from "../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";

export interface PreviewPanelProps {
  /** A file, or a picture as a "data:image/" address. */
  previewFilePath: string;
  /** Where the breadcrumb of a file in it begins. */
  workspaceRoot: string | null;
  /** The user has chosen a folder in the breadcrumb. */
  onOpenFolder: (directoryPath: string) => void;
  /** Stand at the header's right edge, after the panel's own. */
  headerTools?: ReactNode;
}

export default function PreviewPanel({ previewFilePath, headerTools }: PreviewPanelProps) {
  const { t } = useI18n();
  const name = baseName(previewFilePath);
  return (
    <section aria-label={name} className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="flex h-10 shrink-0 items-center gap-2 border-border border-b px-3">
        <h2 className="min-w-0 flex-1 truncate text-list">{name}</h2>
        {headerTools}
      </header>
      <EmptyState
        className="flex-1"
        icon={<FileText size={26} strokeWidth={1.5} />}
        title={name}
        action={
          <Button variant="outline" size="sm" onClick={() => void openPath(previewFilePath)}>
            <ExternalLink size={14} />
            {t.chat.openWithDefaultApp}
          </Button>
        }
      />
    </section>
  );
}
