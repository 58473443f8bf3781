import { TimeSlices } from "../common/TimeSlices.ts";
import { decodeXmlEntities, readXml } from "./markup.ts";
import { OfficeArchive } from "./OfficeArchive.ts";
import { numberedSections } from "./sections.ts";

interface TextRules {
  /** Only what stands in these is text. Deleted words and field codes have elements of their own. */
  holdsText: RegExp;
  /** Elements that stand for a character, put where they end. */
  characters: ReadonlyMap<string, string>;
  /** Passed over with all that is in them. */
  skipped: ReadonlySet<string>;
}

/** What newer programs draw is repeated there for older ones. */
const FALLBACK = "mc:Fallback";

const WORD: TextRules = {
  holdsText: /^[wm]:t$/,
  characters: new Map([
    ["w:p", "\n"],
    ["w:br", "\n"],
    ["w:cr", "\n"],
    ["w:tab", "\t"],
    ["w:noBreakHyphen", "-"],
  ]),
  // "w:tabs" lists tab stops under the same name as the character, and "w:rt" stands small above others.
  skipped: new Set(["w:del", "w:moveFrom", "w:tabs", "w:rt", FALLBACK]),
};

const SLIDES: TextRules = {
  holdsText: /^a:t$/,
  characters: new Map([
    ["a:p", "\n"],
    ["a:br", "\n"],
  ]),
  skipped: new Set([FALLBACK]),
};

export async function extractDocx(bytes: Uint8Array): Promise<string> {
  const names = /^word\/(document|header\d*|footer\d*|footnotes|endnotes)\.xml$/i;
  return (await textsOfEntries(bytes, names, WORD)).join("\n\n");
}

export async function extractPptx(bytes: Uint8Array): Promise<string> {
  const slides = await textsOfEntries(bytes, /^ppt\/slides\/slide\d+\.xml$/i, SLIDES);
  return numberedSections(slides.map((text) => text.replace(/\n+/g, "\n")));
}

async function textsOfEntries(bytes: Uint8Array, names: RegExp, rules: TextRules): Promise<string[]> {
  const archive = await OfficeArchive.open(bytes);
  const texts: string[] = [];
  for (const name of archive.namesLike(names)) texts.push(await textFromXml(await archive.text(name), rules));
  return texts;
}

async function textFromXml(xml: string, { holdsText, characters, skipped }: TextRules): Promise<string> {
  const slices = new TimeSlices();
  let text = "";
  let isInText = false;
  let skippedDepth = 0;
  for (const event of readXml(xml)) {
    if (event.kind === "text") {
      if (isInText && skippedDepth === 0) text += decodeXmlEntities(event.text);
      continue;
    }
    const opens = event.kind === "open";
    if (skipped.has(event.name)) skippedDepth = Math.max(0, skippedDepth + (opens ? 1 : -1));
    if (holdsText.test(event.name)) isInText = opens;
    if (!opens && skippedDepth === 0) text += characters.get(event.name) ?? "";
    if (slices.isOver) await slices.next();
  }
  return text;
}
