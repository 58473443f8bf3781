import { pageStorage } from "../../conversations/storage/pageStorage.ts";

export const CHANNEL_STORAGE_KEY = "tavo-im-channel";

/** Whether the user has a channel, without reading the store's code. */
export function hasStoredChannels(): boolean {
  try {
    const stored = JSON.parse(pageStorage.getItem(CHANNEL_STORAGE_KEY) ?? "{}");
    return Object.keys(stored.state?.channels ?? {}).length > 0;
  } catch {
    return false;
  }
}
