/*
 * Lists the offered models, followed by selected ids that are not among them, and narrows both by
 * the search text before showing a page at a time. The selection belongs to the parent: a checkbox
 * changes only when `onToggle` leads to a new `selectedModels`. Search text and page limit are
 * local and last as long as the component stays mounted.
 */
import { useState } from "react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Input } from "../../../shell/ui/Input.tsx";

/**
 * Also the threshold for the search box, which appears only when `models` has more entries than
 * this.
 */
const PAGE_SIZE = 20;

interface ModelSelectionListProps {
  models: readonly { readonly id: string; readonly label: string }[];
  /** The ids of the chosen models. Those that `models` does not contain are listed after it. */
  selectedModels: string[];
  onToggle: (modelId: string) => void;
  searchPlaceholder: string;
}

/**
 * A list of models with checkboxes. When `models` is replaced by another list, change the `key` too: that clears the
 * search and shows the first page again.
 */
export function ModelSelectionList({
  models,
  selectedModels,
  onToggle,
  searchPlaceholder,
}: ModelSelectionListProps) {
  const { t, format } = useI18n();
  const [search, setSearch] = useState("");
  // Grows by a page with each click on the button below, and goes back to one page when the search
  // text changes.
  const [limit, setLimit] = useState(PAGE_SIZE);
  const known = new Set(models.map(({ id }) => id));
  const wanted = search.trim().toLowerCase();
  // An id that comes only from the selection has no label, so the id stands in for it. Its row
  // vanishes when it is unticked, because nothing else lists it. An empty search matches
  // everything.
  const matching = [
    ...models,
    ...selectedModels.filter((id) => !known.has(id)).map((id) => ({ id, label: id })),
  ].filter(({ id, label }) => id.toLowerCase().includes(wanted) || label.toLowerCase().includes(wanted));
  // How many rows the next click reveals. For 45 matches it is 20 at a limit of 20, then 5 at 40,
  // then -15 at 60; zero or less hides the button.
  const more = Math.min(PAGE_SIZE, matching.length - limit);
  const texts = t.settingsExtras.aiServices;
  return (
    <div className="overflow-hidden rounded-card border border-border-strong">
      {models.length > PAGE_SIZE && (
        <Input
          type="search"
          className="rounded-none border-0 border-border border-b"
          aria-label={searchPlaceholder}
          placeholder={searchPlaceholder}
          value={search}
          onChange={(event) => {
            setSearch(event.target.value);
            setLimit(PAGE_SIZE);
          }}
        />
      )}
      <div className="overlay-scroll max-h-52 p-1">
        {matching.slice(0, limit).map(({ id, label }) => (
          <label
            key={id}
            className="flex items-center gap-2.5 rounded-row px-2 py-1.5 text-list hover:bg-hover"
          >
            <input
              type="checkbox"
              className="size-3.5 shrink-0 accent-accent"
              checked={selectedModels.includes(id)}
              onChange={() => onToggle(id)}
            />
            <span className="truncate">{label}</span>
            {label !== id && <span className="ml-auto truncate text-muted text-note">{id}</span>}
          </label>
        ))}
        {matching.length === 0 && (
          <p className="p-3 text-center text-list text-muted">{texts.unmatchedModels}</p>
        )}
        {more > 0 && (
          <Button variant="ghost" size="sm" className="w-full" onClick={() => setLimit(limit + PAGE_SIZE)}>
            {format(texts.showMoreCount, { count: more })}
          </Button>
        )}
      </div>
    </div>
  );
}
