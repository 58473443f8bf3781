import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { columnLetters } from "../../../shared/workbook/address.ts";
import type { Spreadsheet } from "../../grid/Spreadsheet.ts";
import type { Match, SearchOptions } from "../../grid/search/findReplace.ts";
import { t } from "../../grid/texts/locale.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { rememberFocus } from "../../shell/ui/useFocusReturn.ts";

/** A search from here finds the first match, or backwards the last. */
const NOWHERE: Match = { sheetIndex: -1, ri: -1, ci: -1 };

interface FindPanelProps {
  grid: Spreadsheet;
  /** Changes each time the user asks for the panel, so that the search field gets the focus again. */
  asked: number;
  onClose: () => void;
}

/** Finds texts in the cells of a grid, and leads to them. */
export function FindPanel({ grid, asked, onClose }: FindPanelProps) {
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState("");
  const [options, setOptions] = useState<SearchOptions>({});
  const [outcome, setOutcome] = useState<{ match: Match | undefined; text: string }>();

  useEffect(() => rememberFocus(), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the number says that the user has asked again.
  useEffect(() => field.current?.select(), [asked]);

  const find = (backward: boolean) => {
    if (query === "") return;
    const last = outcome?.match;
    const match =
      last || backward
        ? grid.findNext(query, last ?? NOWHERE, options, backward)
        : grid.findFirst(query, options);
    if (match) grid.gotoMatch(match);
    setOutcome({ match, text: match ? placeOf(grid) : t("findReplace.notFound") });
  };
  const onKeyDown = ({ key, shiftKey, nativeEvent }: KeyboardEvent) => {
    if (nativeEvent.isComposing) return;
    if (key === "Enter") find(shiftKey);
    if (key === "Escape") onClose();
  };
  const toggle = (name: "wholeCell" | "allSheets") => (
    <Button
      size="sm"
      variant="ghost"
      aria-pressed={options[name] ?? false}
      className="aria-pressed:bg-accent-soft aria-pressed:text-accent"
      onClick={() => {
        setOptions({ ...options, [name]: !options[name] });
        setOutcome(undefined);
      }}
    >
      {t(`findReplace.${name}`)}
    </Button>
  );
  return (
    <search
      aria-label={t("findReplace.title")}
      className="flex shrink-0 flex-wrap items-center gap-1 border-border border-b px-2 py-1"
    >
      <Input
        ref={field}
        className="h-7 min-w-24 flex-1 rounded-row px-2 text-list"
        aria-label={t("findReplace.title")}
        placeholder={t("findReplace.placeholder")}
        value={query}
        onChange={({ target }) => {
          setQuery(target.value);
          setOutcome(undefined);
        }}
        onKeyDown={onKeyDown}
      />
      <span role="status" className="px-1 text-muted empty:hidden text-note tabular-nums">
        {outcome?.text}
      </span>
      <IconButton size="icon-xs" label={t("findReplace.previous")} onClick={() => find(true)}>
        <ChevronUp size={15} />
      </IconButton>
      <IconButton size="icon-xs" label={t("findReplace.next")} onClick={() => find(false)}>
        <ChevronDown size={15} />
      </IconButton>
      {toggle("wholeCell")}
      {toggle("allSheets")}
      <IconButton size="icon-xs" label={t("findReplace.close")} onClick={onClose}>
        <X size={15} />
      </IconButton>
    </search>
  );
}

/** The cell in which the match is shown. The selection tells it: a sort may have moved the match to another row. */
function placeOf(grid: Spreadsheet): string {
  const { sheetIndex, ri, ci } = grid.getSelection();
  return t("findReplace.matchLocation", String(sheetIndex + 1), columnLetters(ci), String(ri + 1));
}
