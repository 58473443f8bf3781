// Photographs every screen in each state, language and theme, puts the pictures onto contact sheets, and says what is
// wrong with a screen for those who see badly or use no pointer.
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { TestHost } from "../support/TestHost.ts";
import { screenFaults } from "./screenFaults.ts";
import { furtherScreens, places, type Screen } from "./screens.ts";
import { TradingHouse } from "./TradingHouse.ts";
import { Visitor } from "./Visitor.ts";

const out = join(import.meta.dirname, "../../.cache/looks");
const LANGUAGES = ["en-US", "zh-CN"];
const THEMES = ["light", "dark"] as const;
const WIDTH = 640;
const HEIGHT = 400;
const SCREENS_PER_SHEET = 10;

const [wantedState, wantedScreen = ""] = process.argv.slice(2);

async function photograph(visitor: Visitor, state: string, screens: Record<string, Screen>): Promise<void> {
  const { page } = visitor;
  const folder = join(out, state);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  mkdirSync(folder, { recursive: true });
  const names = Object.keys(screens).filter((name) => name.includes(wantedScreen));
  for (const language of LANGUAGES) {
    await visitor.startAnew(language);
    if (state === "failing") await visitor.breakHost();
    for (const name of names) {
      await visitor
        .open(screens[name] ?? [])
        .catch((error) => console.log(`${state}, ${name}: ${error.message}`));
      for (const theme of THEMES) {
        await visitor.wear(theme);
        await page.screenshot({ path: join(folder, `${name} ${language} ${theme}.png`) });
      }
      await visitor.wear("light");
      // It scrolls what it looks at, so the pictures come first.
      if (language === "en-US")
        for (const fault of await screenFaults(visitor)) console.log(`${state}, ${name}: ${fault}`);
      await visitor.leave().catch((error) => {
        console.log(`${state}, ${name}: ${error.message}`);
        return visitor.startAnew();
      });
    }
  }
  for (let start = 0; start < names.length; start += SCREENS_PER_SHEET) {
    const sheet = join(out, `${state} ${start / SCREENS_PER_SHEET + 1}.png`);
    await drawSheet(folder, names.slice(start, start + SCREENS_PER_SHEET), sheet);
    console.log(sheet);
  }
}

/** A row for each screen, and a column for each language and theme. */
async function drawSheet(folder: string, names: string[], sheet: string): Promise<void> {
  const columns = LANGUAGES.flatMap((language) => THEMES.map((theme) => `${language} ${theme}`));
  const pictures = names.flatMap((name, row) =>
    columns.map(async (look, column) => ({
      input: await sharp(join(folder, `${name} ${look}.png`))
        .resize(WIDTH, HEIGHT)
        .toBuffer(),
      left: column * WIDTH,
      top: row * HEIGHT,
    })),
  );
  const size = { width: WIDTH * columns.length, height: HEIGHT * names.length };
  await sharp({ create: { ...size, channels: 3, background: "#808080" } })
    .composite(await Promise.all(pictures))
    .toFile(sheet);
}

const isWanted = (state: string) => !wantedState || wantedState === state;

if (isWanted("fresh")) {
  const host = await TestHost.start({ window: "headless" });
  await photograph(new Visitor(await host.page()), "fresh", places);
  await host.dispose();
}
if (isWanted("full") || isWanted("failing")) {
  const house = await TradingHouse.open();
  const visitor = new Visitor(house.page);
  if (isWanted("full")) await photograph(visitor, "full", { ...places, ...furtherScreens });
  if (isWanted("failing")) {
    // A knowledge base that can't be read says so in the place of its tabs.
    const { "knowledge graph": _graph, "knowledge health": _health, ...others } = places;
    await photograph(visitor, "failing", { ...others, knowledge: ["Knowledge base"] });
  }
  await house.close();
}
