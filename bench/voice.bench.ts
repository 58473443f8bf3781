// Measures the voice panel: how soon it listens, what each frame of sound costs, and how soon it recognises speech and
// answers.
import { rmSync } from "node:fs";
import { Reply } from "../e2e/support/cloud/StandIn.ts";
import { reload, TestHost } from "../e2e/support/TestHost.ts";
import { SAMPLE_RATE, spoken } from "../e2e/support/TestMicrophone.ts";
import { VoiceWindow } from "../e2e/voice/VoiceWindow.ts";
import { encodePcm16Wav } from "../frontend/voice/listening/wav.ts";
import { compare } from "./support/compare.ts";
import { buildBenchPage } from "./support/openBenchPage.ts";
import { startPlainVoicePage } from "./support/plainVoicePage.ts";

/** The sample rate that `voicePage.ts` expects. */
const PAGE_RATE = 48_000;

const app = await VoiceWindow.open();
const plain = await startPlainVoicePage(app.microphone.env.TAVOAGENT_BROWSER as string);

/** Milliseconds from the click that opens the voice panel until it listens. */
async function openPanel(): Promise<number> {
  // The promise is wrapped in an object because `evaluateHandle` waits for a promise it is given.
  // The outer one resolves at once, when the listeners are in place; a bare `time` would hold up
  // this function before it gets to open the panel.
  const stopwatch = await app.page.evaluateHandle(() => {
    let start = 0;
    const brand = document.querySelector("[aria-label^=TavoAgent]");
    // The clock starts in the page, at the click itself, so the time that the test driver needs to
    // find and click the button isn't counted.
    brand?.addEventListener("click", () => (start = performance.now()));
    return new Promise<{ time: Promise<number> }>((ready) =>
      ready({
        time: new Promise((resolve) => {
          new MutationObserver((_, observer) => {
            if (!document.body.textContent?.includes("Listening — ")) return;
            observer.disconnect();
            resolve(performance.now() - start);
          }).observe(document.body, { subtree: true, childList: true, characterData: true });
        }),
      }),
    );
  });
  await app.openPanel();
  return stopwatch.evaluate(({ time }) => time);
}

async function compareOpenings(): Promise<void> {
  // The key is entered once, before any timing, so that the measured openings don't include
  // filling in the form.
  await app.openPanel();
  await app.page.getByLabel("Speech service key").fill(app.speech.key);
  await app.press("Save and start");
  await app.listens();
  // Filled by the first comparison and used up by the second, whose baseline takes one time per
  // call from the front. The two comparisons therefore have to run in this order.
  const firstTimes: number[] = [];
  const openFirst = async () => {
    await reload(app.page);
    firstTimes.push(await openPanel());
    return firstTimes.at(-1) as number;
  };
  await compare({
    name: "the panel opens and listens, beside a plain page with the same runtime and model (ms)",
    atMost: 1.6,
    product: openFirst,
    baseline: () => plain.open(),
  });
  await compare({
    name: "it opens a second time, beside the first (ms)",
    atMost: 0.5,
    async product() {
      // The measurement before leaves the panel open, and only a closed one can be opened again.
      if (firstTimes.length > 0) await app.closePanel();
      return openPanel();
    },
    baseline: async () => firstTimes.shift() as number,
  });
}

async function compareWork(): Promise<void> {
  const { speech } = app;
  const pages = await buildBenchPage("voicePage.ts");
  const host = await TestHost.start({ window: "headless", env: speech.env, args: [`--pages=${pages}`] });
  try {
    const page = await host.page();
    // Browsers can hold back sound until the user has acted on the page, and this click counts as
    // such an act.
    await page.mouse.click(10, 10);
    // The functions exist only in the bench page, so calls are passed as text, and the compiler
    // checks neither their names nor `Result`.
    const run =
      <Result>(call: string) =>
      () =>
        page.evaluate(call) as Promise<Result>;
    await page.evaluate(`useKey(${JSON.stringify(speech.key)})`);
    // Shared by two comparisons, so that a frame during a long answer is held to the same limit as
    // one in silence.
    const frames = {
      atMost: 1.5,
      rounds: 3,
      product: run<number>("frameCost()"),
      baseline: run<number>("bareCallCost()"),
    };
    await compare({ name: "a microphone frame, beside the bare call of the model (ms)", ...frames });

    const sentence = "Please find lamp importers in Northern Germany for me";
    const sound = speech.teach(sentence);
    // Brings the sound to the page's rate by repeating samples: from 16,000 to 48,000, for
    // example, each would appear three times. The result is a plain array, since JSON would turn a
    // typed array into an object with numbered keys.
    const samples = Array.from(
      { length: (sound.length * PAGE_RATE) / SAMPLE_RATE },
      (_, at) => sound[Math.floor((at * SAMPLE_RATE) / PAGE_RATE)],
    );
    await compare({
      name: "the recording is at the gateway, after the end of what was said (ms)",
      atMostMore: 100,
      rounds: 3,
      async product() {
        const end = (await page.evaluate(`recognize(${JSON.stringify(samples)})`)) as number;
        // The time of the recognition counts from this process's start. Adding `timeOrigin` makes
        // it a time of day, which is what `end` from the page has to be as well.
        return performance.timeOrigin + (speech.recognitions.at(-1)?.time ?? 0) - end;
      },
      baseline: async () => 0,
    });

    const wav = await encodePcm16Wav(spoken("好的"), SAMPLE_RATE).bytes();
    const answers = Array.from({ length: 100 }, () => new Reply(200, wav, { "Content-Type": "audio/wav" }));
    speech.disturbSynthesis(...answers);
    let count = 0;
    await compare({
      name: "a sentence sounds after it was written, beside a bare fetch and play (ms)",
      atMostMore: 50,
      // The counter makes each sentence differ from those before, so that no earlier sound can be
      // reused for it.
      product: () => run<number>(`speakFromStore("找到了${++count}家进口公司。")`)(),
      baseline: run<number>('fetchAndPlay("找到了三家进口公司。")'),
    });

    await page.evaluate("streamAnswer()");
    await compare({ name: "a microphone frame while a long answer streams (ms)", ...frames });
  } finally {
    // The host goes first, since it was started with the folder that is deleted next.
    await host.dispose();
    rmSync(pages, { recursive: true, force: true });
  }
}

try {
  // `compareWork` uses the speech service of `app`, so the app is closed only after both.
  await compareOpenings();
  await compareWork();
} finally {
  await plain.close();
  await app.close();
}
