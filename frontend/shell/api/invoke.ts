import { invokeCommand } from "../../../shared/api/commands.ts";
import { startFeishuConnection, stopFeishuConnection } from "../../../shared/api/im.ts";
import { setPreventSleep } from "../../../shared/api/system.ts";
import { fetchEnvelope } from "./localApi.ts";

/** Commands with a route of their own; the command endpoint would answer them with a success that did nothing. */
const ROUTE_MAP: Record<string, { method: string; path: string }> = {
  set_prevent_sleep: setPreventSleep,
  start_feishu_ws: startFeishuConnection,
  stop_feishu_ws: stopFeishuConnection,
};

/** Sends a named command to the host at once and without a time-out. */
export async function invoke<Answer>(cmd: string, args?: Record<string, unknown>): Promise<Answer> {
  const row = Object.hasOwn(ROUTE_MAP, cmd) ? ROUTE_MAP[cmd] : undefined;
  const envelope = row
    ? await fetchEnvelope<Answer>(row.method, row.path, args)
    : await fetchEnvelope<Answer>(invokeCommand.method, invokeCommand.path, { cmd, args });
  if (envelope.success !== true) throw new Error(envelope.error?.message || `${cmd} failed`);
  return envelope.data;
}
