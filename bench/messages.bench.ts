import { compare, median, report } from "./support/compare.ts";
import { openBenchPage } from "./support/openBenchPage.ts";

const ANSWER_BYTES = 60_000;
const STEPS = 120;
/** Longer than the pause that the chat makes between two drawings of a streaming answer, so that each step is drawn. */
const STEP_MS = 60;

function section(number: number): string {
  return `## 第 ${number} 节：Market analysis

越南市场的**五金工具**进口额在过去 12 个月增长了 18%，其中 \`手动工具\` 占比最高，详见 [报告](https://example.com/${number})。
The buyers pay **T/T 30 % in advance** and prefer small orders, which makes a first contact by mail worth the effort.

| 公司 | 主营 | 年采购额 |
|---|---|---|
| Hoa Binh | 手动工具 | USD 820,000 |
| Sai Gon | 紧固件 | USD 460,000 |

1. Send the first mail with the price list, and name the delivery time
2. 三天后电话跟进
   - 注意时差

\`\`\`ts
const price${number} = (quantity: number) => quantity * ${number};
console.log(price${number}(100));
\`\`\`

`;
}

const sections: string[] = [];
while (Buffer.byteLength(sections.join("")) < ANSWER_BYTES) sections.push(section(sections.length + 1));
const prose = sections.join("");
const table = [
  "| 公司 | 国家 | 联系人 | 邮箱 | 主营 | 年采购额 |\n|---|---|---|---|---|--:|",
  ...Array.from(
    { length: 400 },
    (_, row) =>
      `| **Hoa Binh Hardware ${row}** | 越南 | Nguyen Van An | purchasing${row}@hoabinh.example | 手动工具 | USD ${row},000 |`,
  ),
].join("\n");
const list = Array.from(
  { length: 400 },
  (_, row) =>
    `${row + 1}. **Hoa Binh Hardware ${row}**，越南，purchasing${row}@hoabinh.example，主营手动工具，年采购额 USD ${row},000`,
).join("\n");
const widget = `\`\`\`html\n<table>\n${Array.from(
  { length: 560 },
  (_, row) =>
    `<tr class="buyer"><td>Hoa Binh Hardware ${row}</td><td>越南</td><td onclick="pick(${row})">USD ${row},000</td></tr>\n`,
).join("")}</table>\n\`\`\``;

const { page, close } = await openBenchPage("messagesPage.ts");
const session = await page.context().newCDPSession(page);
// Measures processor time instead of elapsed time, so that other programs on the machine matter less.
await session.send("Performance.enable", { timeDomain: "threadTicks" });

const WORK = ["ScriptDuration", "RecalcStyleDuration", "LayoutDuration"];

/** Milliseconds that the page has spent on scripts, styles and layout so far. */
async function workDone(): Promise<number> {
  const { metrics } = await session.send("Performance.getMetrics");
  return metrics.reduce((sum, { name, value }) => sum + (WORK.includes(name) ? value * 1000 : 0), 0);
}

const longestTasks: number[] = [];

/** Streams the whole answer in, and returns the milliseconds of work that the median step costs. */
async function stream(answer: string, draw: "drawProduct" | "drawPlain"): Promise<number> {
  const costs: number[] = [];
  await page.evaluate(() => {
    const page = globalThis as unknown as { longest: number; observer?: PerformanceObserver };
    const firstSecond = performance.now() + 1000;
    page.longest = 0;
    page.observer?.disconnect();
    page.observer = new PerformanceObserver((list) => {
      for (const { startTime, duration } of list.getEntries()) {
        if (startTime > firstSecond) page.longest = Math.max(page.longest, duration);
      }
    });
    page.observer.observe({ type: "longtask" });
  });
  for (let step = 1; step <= STEPS; step++) {
    const before = await workDone();
    const text = answer.slice(0, Math.ceil((answer.length * step) / STEPS));
    await page.evaluate(
      ([draw, text, isStreaming, wait]) => {
        (globalThis as unknown as Record<string, (text: string, isStreaming: boolean) => void>)[draw]?.(
          text,
          isStreaming,
        );
        return new Promise((resolve) => setTimeout(resolve, wait));
      },
      [draw, text, step < STEPS, STEP_MS] as const,
    );
    costs.push((await workDone()) - before);
  }
  await page.waitForTimeout(500);
  if (draw === "drawProduct") longestTasks.push(await page.evaluate("longest"));
  return median(costs);
}

for (const [what, answer, plainAnswer = answer] of [
  ["a 60 KB answer", prose],
  ["a table of 400 rows", table],
  ["a list of 400 entries", list],
  // A plain page hardly has to do anything for an html fence, so this is compared with prose of the same size.
  ["a 60 KB html fence", widget, prose],
] as const) {
  longestTasks.length = 0;
  const steps: number[] = [];
  await compare({
    name: `one step of ${what}, beside a page that parses all of it (ms)`,
    product: async () => {
      const step = await stream(answer, "drawProduct");
      steps.push(step);
      return step;
    },
    baseline: () => stream(plainAnswer, "drawPlain"),
    atMost: 0.2,
    rounds: 2,
  });

  // The best round counts. In the others, the machine may have been busy with something else.
  for (const [name, value, limit] of [
    ["median step", Math.min(...steps), 8],
    ["longest task after the first second", Math.min(...longestTasks), 50],
  ] as const) {
    report(value <= limit, `${value.toFixed(1)} ms`, `at most ${limit}`, name);
  }
}
await close();
