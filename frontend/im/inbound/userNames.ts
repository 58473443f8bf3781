import { delay } from "../../shell/boot/backendHealth.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { getAdapter } from "../outbound/platforms.ts";
import { withToken } from "../outbound/TokenManager.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import { nameIn } from "./parseInboundMessage.ts";

const log = createLogger("IMChannel");

const LONGEST_WAIT_MS = 3000;
const MENTIONED_ID = /(?<=@)[UW][A-Z0-9]{8,}\b/g;

const names = new Map<string, Promise<string | undefined>>();

/** Asks the platform for the name of a user whose messages have only his id. Undefined if the platform gives none. */
export function nameOfUser(userId: string, channel: IMChannel): Promise<string | undefined> {
  const key = JSON.stringify([channel.id, userId]);
  const name = names.get(key) ?? askForName(userId, channel);
  names.set(key, name);
  return name.catch((error) => {
    names.delete(key);
    log.warn("The name of a user could not be read", error);
    return undefined;
  });
}

/** Like `nameOfUser`, but gives up after three seconds, so that an answer does not wait for a name. */
export function nameInTime(userId: string, channel: IMChannel): Promise<string | undefined> {
  return Promise.race([nameOfUser(userId, channel), delay(LONGEST_WAIT_MS).then(() => undefined)]);
}

/** Replaces the user ids that a text mentions, such as Slack's "@U01ABCDEFGH", by names. */
export async function withMentionedNames(text: string, channel: IMChannel): Promise<string> {
  const ids = [...new Set(text.match(MENTIONED_ID))];
  const named = await Promise.all(ids.map(async (id) => [id, await nameInTime(id, channel)] as const));
  const found = new Map(named);
  return text.replace(MENTIONED_ID, (id) => found.get(id) ?? id);
}

async function askForName(userId: string, channel: IMChannel): Promise<string | undefined> {
  const adapter = getAdapter(channel.platform);
  if (!adapter?.resolveUserName) return undefined;
  const name = await withToken(channel, (token) => adapter.resolveUserName?.(token, userId));
  return nameIn(name ?? "") || undefined;
}
