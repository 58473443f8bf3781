/*
 * Shows one page of knowledge bases with search, paging and the controls of each row. Everything
 * displayed comes from the shared store, and each control calls a store action, so no component
 * here keeps state of its own. Search and paging only change the keyword and page number; the
 * enclosing panel reacts to these by loading the list. Editing and deleting merely open dialogs
 * that are mounted elsewhere.
 */
import { BookOpen, Pencil, Trash2 } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { SubmittedSearchField } from "../../shell/ui/SearchField.tsx";
import { Toggle } from "../../shell/ui/Toggle.tsx";
import type { KbInfo } from "../client/records.ts";
import { withCounts } from "../formats.ts";
import { Pager } from "../Pager.tsx";
import { ReloadFailure } from "../ReloadFailure.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

export function KnowledgeBaseList() {
  const texts = useTexts(cloudKnowledgeTexts).list;
  const keyword = useKnowledgeBaseStore(({ kbKeyword }) => kbKeyword);
  const page = useKnowledgeBaseStore(({ kbPageNum }) => kbPageNum);
  const total = useKnowledgeBaseStore(({ kbTotal }) => kbTotal);
  // Actions are taken from the store without subscribing to it; only the values read through
  // selectors above cause a render.
  const { setKbKeyword, setKbPageNum } = useKnowledgeBaseStore.getState();
  return (
    <section aria-label={texts.label} className="flex w-65 shrink-0 flex-col border-border border-r">
      <div className="p-3 pb-2">
        <SubmittedSearchField label={texts.searchPlaceholder} value={keyword} onSearch={setKbKeyword} />
      </div>
      <div className="overlay-scroll min-h-0 flex-1 px-2 pb-2">
        <Rows />
      </div>
      <Pager page={page} total={total} onChange={setKbPageNum} />
    </section>
  );
}

/**
 * Chooses what fills the scroll area. Rows that are already there stay during a reload and after a
 * failed one, so the full-size loading, error and empty states are used only when there is nothing
 * to show.
 */
function Rows() {
  const texts = useTexts(cloudKnowledgeTexts).list;
  const list = useKnowledgeBaseStore(({ kbList }) => kbList);
  const isLoading = useKnowledgeBaseStore(({ kbLoading }) => kbLoading);
  const error = useKnowledgeBaseStore(({ kbError }) => kbError);
  const keyword = useKnowledgeBaseStore(({ kbKeyword }) => kbKeyword);
  const selectedId = useKnowledgeBaseStore(({ selectedKbId }) => selectedKbId);
  const { fetchKbList } = useKnowledgeBaseStore.getState();
  // The order matters. Loading comes before the error, so a retry shows progress at once. The
  // error comes before the empty texts, because a failed load says nothing about whether there are
  // matches. A keyword then separates a search without results from an account that has no
  // knowledge bases yet.
  if (list.length === 0) {
    if (isLoading) return <LoadingState />;
    if (error !== undefined)
      return <ErrorState title={texts.loadFailed} detail={error} onRetry={fetchKbList} />;
    if (keyword) return <EmptyState title={texts.noMatch} />;
    return <EmptyState icon={<BookOpen size={22} />} title={texts.empty} hint={texts.emptyHint} />;
  }
  return (
    <>
      <ReloadFailure title={texts.loadFailed} detail={error} onRetry={fetchKbList} />
      <ul className="space-y-0.5">
        {list.map((knowledgeBase) => (
          <KnowledgeBaseItem
            key={knowledgeBase.KbId}
            knowledgeBase={knowledgeBase}
            isSelected={knowledgeBase.KbId === selectedId}
          />
        ))}
      </ul>
    </>
  );
}

/**
 * One row, in which a single button stretches over the whole area to select the knowledge base.
 * The toggle is positioned so that it lies above that button, and so are the edit and delete
 * buttons; without that, a click on them would select the row instead.
 */
function KnowledgeBaseItem({ knowledgeBase, isSelected }: { knowledgeBase: KbInfo; isSelected: boolean }) {
  const texts = useTexts(cloudKnowledgeTexts).list;
  const { KbId, Name: name, Description, DocCount, ChunkCount, Status } = knowledgeBase;
  // Any status other than "active" counts as off: the row then mutes its name unless selected, and
  // adds the suffix for disabled to its counts.
  const isOn = Status === "active";
  // The edit action receives the whole record, since its dialog fills its fields from it, while
  // the delete action needs only the id.
  const { selectKb, toggleKbStatus, setShowEditKbDialog, setShowDeleteKbConfirm } =
    useKnowledgeBaseStore.getState();
  const stats = withCounts(texts.stats, { docs: DocCount, chunks: ChunkCount });
  // The edit and delete buttons are hidden by opacity alone, so they can still be reached with the
  // Tab key, and focus within the row reveals them. They inherit the row's background to cover the
  // end of the counts beneath them. The toggle's label names what a click will do, not the present
  // state.
  return (
    <li
      className={classNames(
        "group relative grid grid-cols-[auto_minmax(0,1fr)_auto] items-center gap-x-2 rounded-row px-2 py-2",
        isSelected ? "bg-accent-soft" : "hover:bg-hover",
      )}
    >
      <BookOpen size={15} className={isSelected ? "text-accent" : "text-muted"} />
      {/* A click anywhere in the row hits this button; the row's other controls lie above it. */}
      <button
        type="button"
        aria-current={isSelected}
        title={Description ? `${name}\n${Description}` : name}
        className={classNames(
          "covering-button truncate rounded-row text-left font-medium text-list",
          !isOn && !isSelected && "text-muted",
        )}
        onClick={() => selectKb(KbId)}
      >
        {name}
      </button>
      <Toggle
        checked={isOn}
        className="relative"
        aria-label={format(isOn ? texts.disableTitle : texts.enableTitle, { name })}
        onChange={() => void toggleKbStatus(KbId)}
      />
      <p className="col-start-2 -col-end-1 truncate text-muted text-note tabular-nums">
        {isOn ? stats : `${stats} · ${texts.disabledSuffix}`}
      </p>
      <span className="absolute right-1.5 bottom-1.5 flex rounded-badge bg-inherit opacity-0 transition-opacity duration-120 group-focus-within:opacity-100 group-hover:opacity-100">
        <IconButton
          label={format(texts.editTitle, { name })}
          size="icon-xs"
          className="size-5"
          onClick={() => setShowEditKbDialog(knowledgeBase)}
        >
          <Pencil size={13} />
        </IconButton>
        <IconButton
          label={format(texts.deleteTitle, { name })}
          size="icon-xs"
          className="size-5"
          onClick={() => setShowDeleteKbConfirm(KbId)}
        >
          <Trash2 size={13} />
        </IconButton>
      </span>
    </li>
  );
}
