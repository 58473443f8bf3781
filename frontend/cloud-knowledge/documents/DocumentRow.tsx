/*
 * Draws one document of the list with its name, its facts and its state. The row keeps no state of
 * its own and hands the document's id to the store: to open it, to ask for confirmation before
 * deleting it, or to process it again after a failure.
 */
import { Eye, FileText, RefreshCw, Trash2 } from "lucide-react";
import { formatFileSize } from "../../messages/files/formatFileSize.ts";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import type { KbDocument } from "../client/records.ts";
import { fileTypeLabel, withCounts } from "../formats.ts";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

export function DocumentRow({ document }: { document: KbDocument }) {
  const texts = useTexts(cloudKnowledgeTexts).document;
  const { DocId, Title: name, FileType, FileSize, TextSize, ChunkCount } = document;
  const { fetchDocDetail, setShowDeleteDocConfirm } = useKnowledgeBaseStore.getState();
  // Without a `TextSize` the third entry is `false`. `filter(Boolean)` removes it before joining,
  // so the three facts left have no stray separator between them.
  const facts = [
    fileTypeLabel(FileType),
    format(texts.originalSize, { size: formatFileSize(FileSize) }),
    TextSize !== undefined && format(texts.storedSize, { size: formatFileSize(TextSize) }),
    withCounts(texts.chunkCount, { count: ChunkCount }),
  ];
  // The view and delete buttons are transparent rather than removed, so the Tab key still reaches
  // them, and `group-focus-within` then makes them visible. They are siblings of the covering
  // button, not children, so a click on them doesn't open the document as well.
  return (
    <li className="group relative flex items-center gap-3 rounded-row px-2 py-2 hover:bg-hover">
      <FileText size={18} className="shrink-0 text-muted" />
      <div className="min-w-0 flex-1">
        {/* A click anywhere in the row hits this button; the row's other controls lie above it. */}
        <button
          type="button"
          title={name}
          className="covering-button block w-full truncate rounded-row text-left text-list"
          onClick={() => void fetchDocDetail(DocId)}
        >
          {name}
        </button>
        <p className="truncate text-muted text-note tabular-nums">{facts.filter(Boolean).join(" · ")}</p>
      </div>
      <div className="relative flex shrink-0 items-center gap-1">
        <span className="flex opacity-0 transition-opacity duration-120 group-focus-within:opacity-100 group-hover:opacity-100">
          <IconButton
            label={format(texts.viewDetailTitle, { name })}
            size="icon-xs"
            onClick={() => void fetchDocDetail(DocId)}
          >
            <Eye size={14} />
          </IconButton>
          <IconButton
            label={format(texts.deleteTitle, { name })}
            size="icon-xs"
            onClick={() => setShowDeleteDocConfirm(DocId)}
          >
            <Trash2 size={14} />
          </IconButton>
        </span>
        <StatusBadge document={document} />
      </div>
    </li>
  );
}

const pill = "flex items-center gap-1.5 rounded-full px-2 py-0.5 text-note tabular-nums";

/**
 * The state at the right end of the row: a pulsing mark, a retry button or the number of passages.
 */
function StatusBadge({ document }: { document: KbDocument }) {
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).document;
  const { DocId, Title: name, Status, ChunkCount } = document;
  if (Status === "processing") {
    return (
      <span className={`${pill} bg-warning-soft text-warning`}>
        <span className="size-1.5 animate-pulse rounded-full bg-current" />
        {texts.processing}
      </span>
    );
  }
  // The failed state is itself the button for another try. It works above the covering button
  // because the container around the badge is positioned.
  if (Status === "failed") {
    return (
      <button
        type="button"
        title={format(texts.reprocessTitle, { name })}
        className={`${pill} bg-danger-soft text-danger hover:underline`}
        onClick={() => void useKnowledgeBaseStore.getState().retryDoc(DocId)}
      >
        <RefreshCw size={11} />
        {t.common.retry}
      </button>
    );
  }
  // Reached with any other status, so a word unknown to this code counts as ready.
  return (
    <span className={`${pill} bg-hover text-secondary`}>
      {withCounts(texts.chunkCountShort, { count: ChunkCount })}
    </span>
  );
}
