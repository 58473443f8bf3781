/*
 * Lays one document's facts and passages over the list. It doesn't load the document when it
 * appears: the click in the list starts `fetchDocDetail`, and this panel follows the store until a
 * detail or an error is there. The facts come from the detail record, but the passages come from
 * the store's own `docChunks`, which `fetchMoreChunks` extends. Closing, by the button or by
 * Escape, goes through `clearDocDetail`.
 */
import { Blocks, Clock, FileText, FileType, HardDrive, Link, type LucideIcon, Type, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { formatFileSize } from "../../messages/files/formatFileSize.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { useDismissibleLayer } from "../../shell/ui/useDismissibleLayer.ts";
import type { KbDocumentDetail } from "../client/records.ts";
import { fileTypeLabel, formatTime } from "../formats.ts";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

/** Shows one document, on top of the list of documents. */
export function DocumentDetail({ id }: { id: string }) {
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).document;
  const detail = useKnowledgeBaseStore(({ docDetail }) => docDetail);
  const error = useKnowledgeBaseStore(({ docDetailError }) => docDetailError);
  // Gives the heading a name while the detail is still loading. It is undefined when the document
  // isn't among the loaded rows.
  const title = useKnowledgeBaseStore(({ docList }) => docList.find(({ DocId }) => DocId === id)?.Title);
  const { clearDocDetail, fetchDocDetail } = useKnowledgeBaseStore.getState();
  // The element from which the user has opened the document, for giving it the focus back. Read during the first
  // render, since afterwards the close button has the focus.
  const [opener] = useState(() => document.activeElement as HTMLElement | null);
  // The effect does nothing but clean up, so the focus returns when the panel unmounts. An
  // effect's cleanup runs after the DOM has been updated, when the list behind is no longer
  // `inert`; before that, the opener could not take the focus.
  useEffect(() => () => opener?.focus(), [opener]);
  const layer = useRef<HTMLElement>(null);
  // Only Escape closes the document, not a click outside: the user may go on using the knowledge bases beside it.
  useDismissibleLayer(true, layer, clearDocDetail, "*");
  // An error is checked before the detail, so it replaces the facts even if a detail is still in
  // the store. With neither of them, the document counts as loading.
  return (
    <section
      ref={layer}
      aria-label={texts.detail}
      className="absolute inset-0 flex flex-col bg-surface transition-[opacity,translate] duration-220 ease-out starting:translate-x-2 starting:opacity-0"
    >
      <header className="flex shrink-0 items-center gap-2 py-3 pr-3 pl-4">
        <FileText size={18} className="shrink-0 text-muted" />
        <h2
          title={detail?.Title ?? title}
          className="min-w-0 flex-1 select-text truncate font-semibold text-h3"
        >
          {detail?.Title ?? title}
        </h2>
        <Button autoFocus variant="ghost" size="icon-xs" aria-label={t.common.close} onClick={clearDocDetail}>
          <X size={16} />
        </Button>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <div tabIndex={0} className="overlay-scroll min-h-0 flex-1 px-4 pb-4 -outline-offset-2">
        {error !== undefined ? (
          <ErrorState title={texts.detailFailed} detail={error} onRetry={() => void fetchDocDetail(id)} />
        ) : detail ? (
          <>
            <Facts detail={detail} />
            <Chunks id={id} />
          </>
        ) : (
          <LoadingState />
        )}
      </div>
    </section>
  );
}

function Facts({ detail }: { detail: KbDocumentDetail }) {
  const texts = useTexts(cloudKnowledgeTexts).document;
  // `FileType` is renamed because the icon imported under that name is used below.
  const { FileType: type, FileSize, TextSize, ChunkCount, SourceUrl, CreateTime, UpdateTime } = detail;
  // `TextSize` is compared with undefined so that a size of 0 bytes is still shown. `UpdateTime`
  // and `SourceUrl` are left out when empty as well as when missing. The creation time has its box
  // in any case, so `formatTime` must cope with undefined.
  return (
    <dl className="flex flex-wrap gap-2">
      <InfoItem icon={FileType} label={texts.type} value={fileTypeLabel(type)} />
      <InfoItem icon={HardDrive} label={texts.fileSize} value={formatFileSize(FileSize)} />
      {TextSize !== undefined && (
        <InfoItem icon={Type} label={texts.textSize} value={formatFileSize(TextSize)} />
      )}
      <InfoItem icon={Blocks} label={texts.chunks} value={ChunkCount.toLocaleString()} />
      <InfoItem icon={Clock} label={texts.createdAt} value={formatTime(CreateTime)} />
      {UpdateTime && <InfoItem icon={Clock} label={texts.updatedAt} value={formatTime(UpdateTime)} />}
      {SourceUrl && <InfoItem icon={Link} label={texts.source} value={SourceUrl} />}
    </dl>
  );
}

/**
 * One label with its value. A long value, such as a web address, is cut off on screen, and the
 * tooltip holds it in full. The icon is renamed to `Icon` because JSX takes a lower-case tag for
 * an HTML element.
 */
function InfoItem({ icon: Icon, label, value }: { icon: LucideIcon; label: string; value: string }) {
  return (
    <div className="min-w-0 grow rounded-card border border-border bg-card px-3 py-2">
      <dt className="flex items-center gap-1.5 text-muted text-note">
        <Icon size={12} />
        {label}
      </dt>
      <dd title={value} className="mt-0.5 select-text truncate text-list tabular-nums">
        {value}
      </dd>
    </div>
  );
}

/**
 * The passages loaded so far, with a button for the next ones. `id` serves just that button; the
 * passages themselves are those of whichever document the store holds.
 */
function Chunks({ id }: { id: string }) {
  const texts = useTexts(cloudKnowledgeTexts).document;
  const chunks = useKnowledgeBaseStore(({ docChunks }) => docChunks);
  const hasMore = useKnowledgeBaseStore(({ hasMoreChunks }) => hasMoreChunks);
  const isLoading = useKnowledgeBaseStore(({ docChunksLoading }) => docChunksLoading);
  const error = useKnowledgeBaseStore(({ docChunksError }) => docChunksError);
  if (chunks.length === 0) return <EmptyState title={texts.noChunks} />;
  // The numbers are places in the list, starting at 1, and not the `ChunkIndex` of the records. A
  // failure to load more appears below the passages without replacing them, and the button stays
  // for another try as long as `hasMore` holds. It is disabled during a load, so that a second
  // click can't ask for more at the same time.
  return (
    <>
      <ol className="mt-4 divide-y divide-border border-border border-y">
        {chunks.map(({ Content }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows at its end
          <li key={index} className="flex gap-3 py-3">
            <span className="w-7 shrink-0 text-right text-muted text-note leading-6 tabular-nums">
              {index + 1}
            </span>
            <p className="wrap-anywhere min-w-0 flex-1 select-text whitespace-pre-wrap text-list leading-6">
              {Content}
            </p>
          </li>
        ))}
      </ol>
      {error !== undefined && (
        <p role="alert" className="mt-3 text-center text-danger text-list">
          {texts.moreChunksFailed} · {error}
        </p>
      )}
      {hasMore && (
        <Button
          variant="outline"
          size="sm"
          className="mx-auto mt-3 flex"
          disabled={isLoading}
          onClick={() => void useKnowledgeBaseStore.getState().fetchMoreChunks(id)}
        >
          {texts.moreChunks}
        </Button>
      )}
    </>
  );
}
