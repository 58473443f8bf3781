/** The header of a section sticks to the upper edge of the list and covers this much of it. */
const HEADER_HEIGHT = 32;

/**
 * Scrolls the sidebar's list until the row is visible. It does not while the pointer is over the list: the user may be
 * looking for something there.
 */
export function keepInView(row: HTMLElement): void {
  const list = row.closest(".sidebar-list");
  if (!list || list.matches(":hover")) return;
  const [seen, wanted] = [list.getBoundingClientRect(), row.getBoundingClientRect()];
  const above = wanted.top - seen.top - HEADER_HEIGHT;
  const below = wanted.bottom - seen.bottom;
  if (above < 0) list.scrollTop += above;
  else if (below > 0) list.scrollTop += below;
}
