// Measures how smoothly each screen of the digital human is drawn while the avatar speaks and an answer streams in.
import { setTimeout as delay } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../desktop/browser/findBrowser.ts";
import { PresentedModel } from "../e2e/digital-human/PresentedModel.ts";
import { PRODUCTS, Showroom } from "../e2e/digital-human/Showroom.ts";
import { until } from "../e2e/support/TestHost.ts";
import { VoiceWindow } from "../e2e/voice/VoiceWindow.ts";
import { compare } from "./support/compare.ts";

const WATCH_MS = 2500;
const SPEECH = "已经找到十二家德国灯具进口商，其中三家在汉堡，我正在核对他们的网站和联系方式，请稍等一下。";
const ROW = "- Nordstern Licht GmbH, Hamburg: importer of outdoor lamps, 40 containers a year\n";

/** An answer of ten pieces a second. It lasts longer than the measurement. */
const streamedRows = () => Array.from({ length: 300 }, (_, at) => [delay(at * 100), ROW]).flat() as string[];

const framesASecond = (page: Page) =>
  page.evaluate(async (watchMs) => {
    let frames = 0;
    for (const end = performance.now() + watchMs; performance.now() < end; frames++) {
      await new Promise(requestAnimationFrame);
    }
    return frames / (watchMs / 1000);
  }, WATCH_MS);

const app = await VoiceWindow.open();
const model = new PresentedModel(app.model);
const showroom = new Showroom(app.page);
const plain = await chromium.launch({ executablePath: findBrowser() });
try {
  await app.storeSpeechKey();
  await app.page.emulateMedia({ reducedMotion: null });
  const plainPage = await plain.newPage({ viewport: { width: 1280, height: 800 } });
  await plainPage.setContent(`<style>
    div { width: 200px; height: 200px; border-radius: 50%; background: #2f55c8; animation: move 2s infinite alternate }
    @keyframes move { to { transform: translateX(800px) } }
  </style><div></div>`);
  for (const product of Object.keys(PRODUCTS) as (keyof typeof PRODUCTS)[]) {
    await showroom.choose(product);
    await showroom.configure("share", "instance");
    await compare({
      name: `${product}: frames a second with speech and a streaming answer, beside one moving shape`,
      atLeast: 0.85,
      rounds: 3,
      async product() {
        model.lines = {
          CHAT_INTENT_SYSTEM: ["人机指令"],
          INTENT_SYSTEM: [SPEECH],
          KB_INTENT_SYSTEM: [SPEECH],
        };
        const { tasks } = model;
        model.work(streamedRows());
        await showroom.enter();
        const said = app.speech.said.length;
        // The war room hides the chat box behind a panel of its own. Its form still works, so the script submits that.
        await app.page.evaluate(() => {
          const form = document.querySelector<HTMLFormElement>("form.ContentBox");
          (form?.elements[0] as HTMLInputElement).value = "帮我找德国的灯具客户";
          form?.requestSubmit();
        });
        await until(() => model.tasks > tasks && app.speech.said.length > said);
        const frames = await framesASecond(app.page);
        // Otherwise the task would go on during the next measurement.
        await showroom.press("Interrupt");
        await showroom.leave();
        return frames;
      },
      baseline: () => framesASecond(plainPage),
    });
  }
} finally {
  await plain.close();
  await app.close();
}
