import { useEffect, useRef, useState } from "react";
import { CoalescedUpdateScheduler } from "../../conversations/chat/CoalescedUpdateScheduler.ts";

/**
 * While `active`, passes a changing value on at most once in each interval, so that a streamed text is not drawn anew
 * for every word. Otherwise gives the current value.
 */
export function useCoalescedVisualValue<Value>(value: Value, active: boolean, intervalMs: number): Value {
  const [drawn, setDrawn] = useState(value);
  const scheduler = useRef<CoalescedUpdateScheduler<Value>>(undefined);

  useEffect(() => {
    if (!active) return;
    const created = new CoalescedUpdateScheduler<Value>(intervalMs, (newest) => setDrawn(() => newest));
    scheduler.current = created;
    return () => created.dispose();
  }, [active, intervalMs]);

  useEffect(() => {
    if (active) scheduler.current?.schedule(value);
  }, [active, value]);

  return active ? drawn : value;
}
