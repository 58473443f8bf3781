// Measures the time from sending the first message of a conversation to the answer on the screen, among many
// conversations beside few.
import { openChatWindow, sendMessage } from "../e2e/support/chatWindow.ts";
import { seedConversations } from "../e2e/support/seedConversations.ts";
import { reload } from "../e2e/support/TestHost.ts";
import { compare } from "./support/compare.ts";

const QUARTER_HOUR_MS = 900_000;
let answers = 0;

async function openAmong(count: number) {
  const { model, host, page } = await openChatWindow();
  const seeds = Array.from({ length: count }, (_, number) => ({
    id: `conversation-${number}`,
    title: `Importers of garden lamps, report ${number}`,
    updatedAt: Date.now() - number * QUARTER_HOUR_MS,
    workspacePath: `${host.home}/reports/${number}`,
    scheduledTaskId: "report",
  }));
  await seedConversations(host, seeds);
  await reload(page);
  const sendFirstMessage = async () => {
    const answer = `Answer ${++answers}`;
    model.play([answer]);
    await page.getByRole("button", { name: "New chat", exact: true }).first().click();
    const start = performance.now();
    await sendMessage(page, "A question");
    // Checks at each frame. A Playwright locator checks only every 100 ms, which is too coarse here.
    await page.waitForFunction(
      (text) => [...document.querySelectorAll(".markdown")].at(-1)?.textContent === text,
      answer,
      { polling: "raf" },
    );
    return performance.now() - start;
  };
  const close = async () => {
    await host.dispose();
    await model.stop();
  };
  return { sendFirstMessage, close };
}

const [many, few] = [await openAmong(14_000), await openAmong(100)];
try {
  await compare({
    name: "a message among 14,000 conversations, beside 100 (ms)",
    product: many.sendFirstMessage,
    baseline: few.sendFirstMessage,
    atMost: 1.5,
  });
} finally {
  await Promise.all([many.close(), few.close()]);
}
