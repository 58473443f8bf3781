import { ExternalLink, Folder, FolderOpen } from "lucide-react";
import { useRef } from "react";
import { knownName } from "../../../shared/attachmentName.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useI18n } from "../../shell/i18n/language.ts";
import { useChatScope } from "../chatScope.ts";
import { useNearViewport } from "../useNearViewport.ts";
import { getFileTypeInfo, getProgramName } from "./fileTypes.ts";
import { formatFileSize } from "./formatFileSize.ts";
import { openInProgram, showInFolder } from "./openFile.ts";
import { useFileState } from "./useFileState.ts";

interface FileChipProps {
  path: string;
  /** The tooltip, which says what a click on the chip does. */
  title: string;
  onPress: () => void;
  /** Adds a button that opens the file in its own program, for chips whose click shows the file inside this one. */
  opensProgram?: boolean;
}

/** A file or folder that a message is about. */
export function FileChip({ path, title, onPress, opensProgram }: FileChipProps) {
  const { t } = useI18n();
  const scope = useChatScope();
  const chip = useRef<HTMLSpanElement>(null);
  const { isMissing, isDirectory, size } = useFileState(path, useNearViewport(chip));
  const { icon, tint } = getFileTypeInfo(path);
  const program = getProgramName(path);
  const Icon = isDirectory ? Folder : icon;
  const revealLabel = format(t.chatExtras.attachments.revealInFolder, { path });
  return (
    <span ref={chip} className={classNames("file-chip", isMissing && "is-missing")}>
      <span className="file-chip-place">
        <button
          type="button"
          className="file-chip-main"
          title={isMissing ? t.chat.fileMissing : title}
          onClick={onPress}
        >
          <span className="file-tile" style={{ background: isDirectory ? "var(--tavo-text-muted)" : tint }}>
            <Icon size={14} />
          </span>
          <span className="truncate">{knownName(path)}</span>
          {size !== undefined && <span className="file-size"> · {formatFileSize(size)}</span>}
        </button>
        <button
          type="button"
          className="file-chip-reveal"
          title={revealLabel}
          aria-label={revealLabel}
          onClick={() => void showInFolder(path, scope)}
        >
          <FolderOpen size={14} />
        </button>
      </span>
      {opensProgram && !isMissing && !isDirectory && (
        <button
          type="button"
          className="file-chip-program"
          title={t.chat.openWithDefaultApp}
          aria-label={program ? undefined : t.chat.openWithDefaultApp}
          onClick={() => void openInProgram(path, scope)}
        >
          {program || <ExternalLink size={14} />}
        </button>
      )}
    </span>
  );
}
