/*
 * Loads data for a component and keeps value, error and loading flag together in one state.
 * `useAnswer` asks once on mount and again whenever the question changes, and a call counter makes
 * sure that a slow old answer cannot overwrite a newer one. `usePagedAnswer` builds on it: loading
 * more is just another question whose answer is the old items plus the next page. Both go through
 * `replaceBy`, so a reload and a pending "load more" also cancel each other out.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import type { CursorPage } from "../../shared/leads/paging.ts";
import { leadFailureText } from "./vocabulary.ts";

/** Calls `ask` whenever it changes. Only the answer to the latest call counts, and a failure keeps the last value. */
export function useAnswer<Value>(ask: () => Promise<Value>) {
  // `isLoading` starts as true because the effect below asks right after the first render.
  const [state, setState] = useState<{ value?: Value; error?: string; isLoading: boolean }>({
    isLoading: true,
  });
  // A ref, not state, since counting up must not render again and running calls have to see the
  // newest number.
  const latest = useRef(0);
  const replaceBy = useCallback(async (question: () => Promise<Value>) => {
    // Example: call 1 is slow and call 2 starts, so `latest` is 2. When call 1 returns, its `mine`
    // is still 1 and its answer is dropped.
    const mine = ++latest.current;
    // Drops the old error but keeps the old value, so the component can go on showing it during
    // the reload.
    setState(({ value }) => ({ value, isLoading: true }));
    const outcome = await question().then(
      (value) => ({ value }),
      (error) => ({ error: leadFailureText(error) }),
    );
    // After a failure `outcome` has no `value` key, so the spread leaves the previous value in
    // place and only adds the error.
    if (mine === latest.current) setState(({ value }) => ({ value, ...outcome, isLoading: false }));
  }, []);
  // Depends on `ask`, so callers must pass a stable function. One created anew in each render
  // would run the effect, set state, render and ask again without end.
  const reload = useCallback(() => replaceBy(ask), [replaceBy, ask]);
  useEffect(() => void reload(), [reload]);
  return { ...state, reload, replaceBy };
}

export type PagedAnswer<Item> = ReturnType<typeof usePagedAnswer<Item>>;

export function usePagedAnswer<Item>(askPage: (cursor?: string) => Promise<CursorPage<Item>>) {
  const { replaceBy, ...answer } = useAnswer(askPage);
  // Two quick calls ask with the same cursor, but only the later answer is kept, so the page is
  // not appended twice.
  const loadMore = () =>
    replaceBy(async () => {
      const next = await askPage(answer.value?.nextCursor ?? undefined);
      return { ...next, items: [...(answer.value?.items ?? []), ...next.items] };
    });
  return { ...answer, loadMore };
}
