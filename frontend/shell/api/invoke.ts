import { type CommandName, invokeCommand } from "../../../shared/api/commands.ts";
import { startFeishuConnection, stopFeishuConnection } from "../../../shared/api/im.ts";
import { setPreventSleep } from "../../../shared/api/system.ts";
import { fetchEnvelope, refusalOf } from "./localApi.ts";

/** Commands with a route of their own. The general command endpoint would report success and do nothing. */
const ROUTE_MAP = {
  set_prevent_sleep: setPreventSleep,
  start_feishu_ws: startFeishuConnection,
  stop_feishu_ws: stopFeishuConnection,
};

/**
 * Sends a named command to the host, at once and without a time-out. `hostName` is for commands that wait for an
 * outside server: see `CallOptions`.
 */
export async function invoke<Answer>(
  cmd: CommandName | keyof typeof ROUTE_MAP,
  args?: Record<string, unknown>,
  hostName?: string,
): Promise<Answer> {
  const row = cmd in ROUTE_MAP && ROUTE_MAP[cmd as keyof typeof ROUTE_MAP];
  const { method, path } = row || invokeCommand;
  const envelope = await fetchEnvelope<Answer>(method, path, row ? args : { cmd, args }, undefined, hostName);
  if (envelope.success !== true) {
    const { error } = envelope;
    throw refusalOf({ ...error, message: error.message || `${cmd} failed` });
  }
  return envelope.data;
}
