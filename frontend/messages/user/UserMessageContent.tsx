import { Download, FileText } from "lucide-react";
import { download } from "../../shell/desktopBridge/dialogs.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { formatFileSize } from "../files/formatFileSize.ts";
import { countLines, isLongText } from "./longText.ts";

interface UserMessageContentProps {
  content: string;
  /** The file name under which the user can download a very long text. */
  fileName: string;
}

export function UserMessageContent({ content, fileName }: UserMessageContentProps) {
  const { t, format } = useI18n();
  if (!isLongText(content)) return <div className="user-text">{content}</div>;
  const { lines, downloadTitle } = t.chatExtras.userMessage;
  const size = formatFileSize(new Blob([content]).size);
  return (
    <button
      type="button"
      title={downloadTitle}
      className="flex max-w-full items-center gap-2 text-list"
      onClick={() => download(content, fileName)}
    >
      <FileText size={16} className="shrink-0 text-accent" />
      <span className="truncate">{fileName}</span>
      <span className="shrink-0 text-muted">
        {size} · {format(lines, { count: countLines(content) })}
      </span>
      <Download size={14} className="shrink-0 text-muted" />
    </button>
  );
}
