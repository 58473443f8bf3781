import { appDataDir } from "../../shell/desktopBridge/paths.ts";

/** Where the host keeps everything of the conversation. */
export async function conversationFolder(conversationId: string): Promise<string> {
  return `${await appDataDir()}/conversations/${conversationId}`;
}
