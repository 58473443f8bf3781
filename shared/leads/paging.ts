export interface PageRequest {
  /** From 10 to 100; each list has its own default. */
  limit?: number;
  /** The `nextCursor` of the page before this one. */
  cursor?: string;
}

export interface CursorPage<Item> {
  items: Item[];
  nextCursor: string | null;
  /** All rows that meet the filter, on whichever page. */
  total: number;
}
