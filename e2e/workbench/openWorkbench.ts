import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { PanelDriver } from "../browser/support/PanelDriver.ts";
import { openChatWindow } from "../support/chatWindow.ts";
import { seedConversations } from "../support/seedConversations.ts";

/** A chat window whose conversations, titled by their ids, work in one folder, `root`. */
export async function openWorkbench(conversations: string[], env?: Record<string, string>) {
  const { model, host, page } = await openChatWindow(env);
  const root = join(host.home, "报价 2026");
  mkdirSync(root);
  await seedConversations(
    host,
    conversations.map((id) => ({ id, workspacePath: root })),
  );
  return { model, host, page, root, panel: await PanelDriver.reloaded(page) };
}
