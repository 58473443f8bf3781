const OVERVIEW_MARKER_HEIGHT_PX = 12;
/** Markers that are closer together could neither be told apart nor be clicked. */
const LEAST_PITCH_PX = 8;

/** Where a turn's row begins in the list's content. */
export interface RowOffset {
  id: string;
  offset: number;
}

export interface OverviewRailState {
  markers: {
    id: string;
    /**
     * Id of the turn that usually has this place. When there is no room for all markers, the active turn may take a
     * neighbour's place.
     */
    placeId: string;
    /** A fraction of the rail's height. */
    top: number;
  }[];
  activeId: string | undefined;
  markerHeight: number;
}

export const HIDDEN_RAIL: OverviewRailState = { markers: [], activeId: undefined, markerHeight: 0 };

/**
 * Places each marker at the height of its turn, as far as its neighbours leave room. If there are more turns than
 * markers fit, some are left out.
 */
export function layoutOverviewMarkers(
  rows: readonly RowOffset[],
  activeIndex: number,
  contentHeight: number,
  railHeight: number,
): OverviewRailState {
  const shown = thinOut(rows, activeIndex, Math.max(2, Math.floor(railHeight / LEAST_PITCH_PX)));
  const markerHeight = Math.max(4, Math.min(railHeight / shown.length, OVERVIEW_MARKER_HEIGHT_PX));
  const step = markerHeight / railHeight;
  let free = 0;
  const markers = shown.map(({ id, placeId = id, offset }, index) => {
    const lowest = 1 - (shown.length - index) * step;
    const top = Math.max(free, Math.min(offset / contentHeight, lowest));
    free = top + step;
    return { id, placeId, top: Number(top.toFixed(4)) };
  });
  return { markers, activeId: rows[activeIndex]?.id, markerHeight };
}

/** Picks as many turns as there is room for. The first, the last and the active one are always among them. */
function thinOut(
  rows: readonly RowOffset[],
  activeIndex: number,
  room: number,
): readonly (RowOffset & { placeId?: string })[] {
  if (rows.length <= room) return rows;
  const stride = (rows.length - 1) / (room - 1);
  const places = Array.from({ length: room }, (_, slot) => Math.round(slot * stride));
  const shown = places.flatMap((place) => rows[place] ?? []);
  const active = rows[activeIndex];
  if (!active || places.includes(activeIndex)) return shown;
  const lent = Math.min(Math.max(Math.round(activeIndex / stride), 1), room - 2);
  return shown.map((row, slot) => (slot === lent ? { ...active, placeId: row.id } : row));
}

const WIDTH_BY_DISTANCE = [26, 20, 12];
const OPACITY_BY_DISTANCE = [0.92, 0.34, 0.26];

/**
 * How a marker looks. While the user points at one, those around it grow, and that of the active turn looks like any
 * other.
 */
export function presentationFor(
  index: number,
  emphasisIndex: number,
  activeIndex: number,
): { width: number; opacity: number } {
  if (emphasisIndex < 0) return { width: 6, opacity: index === activeIndex ? 0.72 : 0.22 };
  const distance = Math.abs(index - emphasisIndex);
  return { width: WIDTH_BY_DISTANCE[distance] ?? 6, opacity: OPACITY_BY_DISTANCE[distance] ?? 0.22 };
}
