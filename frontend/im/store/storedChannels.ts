import { pageStorage } from "../../conversations/storage/pageStorage.ts";

export const CHANNEL_STORAGE_KEY = "tavo-im-channel";

/**
 * Whether the user has a channel. Reads the saved text directly, so that a page without channels need not load the
 * channel store's code.
 */
export function hasStoredChannels(): boolean {
  try {
    const stored = JSON.parse(pageStorage.getItem(CHANNEL_STORAGE_KEY) ?? "{}");
    return Object.keys(stored.state?.channels ?? {}).length > 0;
  } catch {
    return false;
  }
}
