import type { ListPage } from "../../../shared/api/memory.ts";

const USUAL_PAGE_SIZE = 10;
const LARGEST_PAGE_SIZE = 50;

/** `askedPage` and `askedSize` come from a query, and may be anything. */
export function pageOf<Item>(items: Item[], askedPage: unknown, askedSize: unknown): ListPage<Item> {
  const whole = (value: unknown, usual: number) => Math.max(1, Math.trunc(Number(value)) || usual);
  const page = whole(askedPage, 1);
  const pageSize = Math.min(whole(askedSize, USUAL_PAGE_SIZE), LARGEST_PAGE_SIZE);
  return { page, pageSize, total: items.length, list: items.slice((page - 1) * pageSize, page * pageSize) };
}
