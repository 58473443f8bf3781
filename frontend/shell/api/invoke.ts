import { type CommandName, invokeCommand } from "../../../shared/api/commands.ts";
import { startFeishuConnection, stopFeishuConnection } from "../../../shared/api/im.ts";
import { setPreventSleep } from "../../../shared/api/system.ts";
import { fetchEnvelope } from "./localApi.ts";

/** Commands with a route of their own; the command endpoint would answer them with a success that did nothing. */
const ROUTE_MAP = {
  set_prevent_sleep: setPreventSleep,
  start_feishu_ws: startFeishuConnection,
  stop_feishu_ws: stopFeishuConnection,
};

/** Sends a named command to the host at once and without a time-out. */
export async function invoke<Answer>(
  cmd: CommandName | keyof typeof ROUTE_MAP,
  args?: Record<string, unknown>,
): Promise<Answer> {
  const row = cmd in ROUTE_MAP && ROUTE_MAP[cmd as keyof typeof ROUTE_MAP];
  const envelope = row
    ? await fetchEnvelope<Answer>(row.method, row.path, args)
    : await fetchEnvelope<Answer>(invokeCommand.method, invokeCommand.path, { cmd, args });
  if (envelope.success !== true) throw new Error(envelope.error?.message || `${cmd} failed`);
  return envelope.data;
}
