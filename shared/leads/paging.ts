export interface PageRequest {
  /** How many rows a page has: 10 to 100. Each list has its own default. */
  limit?: number;
  /** The `nextCursor` of the page before this one. */
  cursor?: string;
}

export interface CursorPage<Item> {
  items: Item[];
  nextCursor: string | null;
  /** How many rows meet the filter on all pages together. */
  total: number;
}
