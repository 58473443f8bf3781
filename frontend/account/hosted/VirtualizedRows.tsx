/*
 * Draws a long list as a table whose header and footer stay in place while the rows scroll between
 * them. Scrolling or resizing the box recalculates the range from `start` to `end`, and only that
 * slice is rendered. Its rows are placed absolutely in a list as high as all rows together, so
 * that the scrollbar fits the whole length. Without items the empty text replaces both the box and
 * the footer.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";

const ROW_HEIGHT = 36;
const OVERSCAN = 6;

interface VirtualizedRowsProps<Item> {
  /** The table's name for screen readers. */
  label: string;
  items: readonly Item[];
  /**
   * The index counts within all items, not within the drawn slice, so a key stays with its row
   * while the range moves.
   */
  getKey: (item: Item, index: number) => string;
  /** The cells of one row. */
  renderRow: (item: Item) => ReactNode;
  /** The titles of the columns. */
  header: ReactNode;
  /** A `grid-template-columns`, for the header and the rows. */
  columns: string;
  emptyText: string;
  footer: ReactNode;
}

const rowLook = "grid items-center gap-4 px-3 *:truncate *:last:text-right";

/** A table that renders only the rows in sight. All rows have the same height, so none has to be measured. */
export function VirtualizedRows<Item>({
  label,
  items,
  getKey,
  renderRow,
  header,
  columns,
  emptyText,
  footer,
}: VirtualizedRowsProps<Item>) {
  const box = useRef<HTMLElement>(null);
  const [start, setStart] = useState(0);
  const [end, setEnd] = useState(20);
  const isEmpty = items.length === 0;
  // The box exists only while there are items, so the listeners have to be attached anew when the
  // first items arrive.
  useEffect(() => {
    const element = box.current;
    if (isEmpty || !element) return;
    const follow = () => {
      // At a `scrollTop` of 720 and a height of 360, `start` is 20 - 6 = 14 and `end` is 30 + 6 =
      // 36: rows 14 to 35 are drawn.
      setStart(Math.max(0, Math.floor(element.scrollTop / ROW_HEIGHT) - OVERSCAN));
      setEnd(Math.ceil((element.scrollTop + (element.clientHeight || 1)) / ROW_HEIGHT) + OVERSCAN);
    };
    const sizes = new ResizeObserver(follow);
    // Observing also reports the size once at the start, which replaces the initial guess of 20
    // rows.
    sizes.observe(element);
    element.addEventListener("scroll", follow, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener("scroll", follow);
    };
  }, [isEmpty]);
  return (
    <div className="flex min-h-0 flex-col overflow-hidden rounded-card border border-border text-list tabular-nums">
      <div
        className={`${rowLook} h-8 shrink-0 overflow-hidden border-border border-b bg-sunken text-muted text-note [scrollbar-gutter:stable] [scrollbar-width:thin]`}
        style={{ gridTemplateColumns: columns }}
      >
        {header}
      </div>
      {isEmpty ? (
        <p className="py-12 text-center text-muted">{emptyText}</p>
      ) : (
        <>
          <section
            ref={box}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: so that the keyboard can scroll it
            tabIndex={0}
            aria-label={label}
            className="overlay-scroll max-h-[55vh] min-h-0 -outline-offset-2 [scrollbar-gutter:stable]"
          >
            <ul className="relative select-text" style={{ height: items.length * ROW_HEIGHT }}>
              {items.slice(start, end).map((item, offset) => (
                <li
                  key={getKey(item, start + offset)}
                  className={`${rowLook} absolute inset-x-0 border-border border-b last:border-b-0`}
                  style={{
                    gridTemplateColumns: columns,
                    height: ROW_HEIGHT,
                    top: (start + offset) * ROW_HEIGHT,
                  }}
                >
                  {renderRow(item)}
                </li>
              ))}
            </ul>
          </section>
          <p className="shrink-0 border-border border-t px-3 py-1.5 text-muted text-note">{footer}</p>
        </>
      )}
    </div>
  );
}
