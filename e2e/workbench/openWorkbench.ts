import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { PanelDriver } from "../browser/support/PanelDriver.ts";
import { openChatWindow } from "../support/chatWindow.ts";
import { seedConversations } from "../support/seedConversations.ts";
import { reload } from "../support/TestHost.ts";

/** A chat window whose conversations, titled by their ids, work in one folder, `root`. */
export async function openWorkbench(conversations: string[], env?: Record<string, string>) {
  const { model, host, page } = await openChatWindow(env);
  const root = join(host.home, "报价 2026");
  mkdirSync(root);
  await seedConversations(
    host,
    conversations.map((id) => ({ id, workspacePath: root })),
  );
  // The panel unfolds for a new tab once the workbench has started, which then looks for unsaved edits.
  const started = page.waitForResponse((response) => response.url().includes("unsaved-edits"));
  await reload(page);
  await started;
  return { model, host, page, root, panel: new PanelDriver(page) };
}
