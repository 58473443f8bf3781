import { FileText, Folder, X } from "lucide-react";
import type { ChatFileAttachment, ChatImageAttachment } from "../../../../shared/conversationFiles.ts";
import { format, useI18n } from "../../../shell/i18n/language.ts";

interface AttachmentStripProps {
  images: readonly ChatImageAttachment[];
  files: readonly ChatFileAttachment[];
  onRemoveImage: (id: string) => void;
  onRemoveFile: (id: string) => void;
}

/** The images and files that go with the next message, in one row. */
export function AttachmentStrip({ images, files, onRemoveImage, onRemoveFile }: AttachmentStripProps) {
  if (images.length === 0 && files.length === 0) return null;
  return (
    <ul className="overlay-scroll flex items-center gap-2 overflow-x-auto overflow-y-hidden px-3.5 pt-3">
      {images.map((image) => (
        <ImageThumbnail key={image.id} image={image} onRemove={onRemoveImage} />
      ))}
      {files.map((file) => (
        <FileChip key={file.id} file={file} onRemove={onRemoveFile} />
      ))}
    </ul>
  );
}

function ImageThumbnail({
  image: { id, mediaType, data },
  onRemove,
}: {
  image: ChatImageAttachment;
  onRemove: (id: string) => void;
}) {
  const { t } = useI18n();
  return (
    <li className="group relative size-12 shrink-0">
      <img
        src={`data:${mediaType};base64,${data}`}
        alt=""
        className="size-full rounded-row border border-border object-cover"
      />
      <button
        type="button"
        title={t.chat.removeImage}
        aria-label={t.chat.removeImage}
        onClick={() => onRemove(id)}
        className="absolute top-0.5 right-0.5 grid size-4 place-items-center rounded-full bg-primary text-canvas opacity-0 transition-opacity duration-120 focus-visible:opacity-100 group-hover:opacity-100"
      >
        <X size={10} strokeWidth={3} />
      </button>
    </li>
  );
}

function FileChip({ file, onRemove }: { file: ChatFileAttachment; onRemove: (id: string) => void }) {
  const { t } = useI18n();
  const { id, name, filePath, kind, mode } = file;
  const Icon = kind === "directory" ? Folder : FileText;
  const removeLabel = format(t.chat.removeFile, { name });
  return (
    <li
      title={filePath}
      className="flex h-9 shrink-0 items-center gap-1.5 rounded-row border border-border bg-sunken pr-1 pl-2.5 text-list"
    >
      <Icon size={14} className="shrink-0 text-muted" />
      <span className="max-w-40 truncate">{name}</span>
      {mode === "reference" && (
        <span className="rounded-badge bg-hover px-1 text-muted text-note">{t.chat.pathReference}</span>
      )}
      <button
        type="button"
        title={removeLabel}
        aria-label={removeLabel}
        onClick={() => onRemove(id)}
        className="grid size-6 place-items-center rounded-badge text-muted hover:bg-hover hover:text-primary"
      >
        <X size={13} />
      </button>
    </li>
  );
}
