import { posix } from "node:path";
import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js";
import { OfficePackage, relationshipsPart } from "../../../../shared/workbook/OfficePackage.ts";

const TYPES = "[Content_Types].xml";
const PRESENTATION = "ppt/presentation.xml";
const NO_RELATIONSHIPS =
  '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>';
/** The list of sections. It is removed: PowerPoint calls a file damaged if a slide that is named there is gone. */
const SECTIONS = /<p:ext uri="\{521415D9.*?<\/p:ext>/s;
const numericOrder = new Intl.Collator("en", { numeric: true });

/**
 * Removes everything from a presentation that none of its slides show: a customer should not find the slides of another
 * customer in the file. The parts of each kind are numbered from 1 on without gaps, because pptx-automizer takes their
 * count for the highest number.
 */
export async function tidyPresentation(bytes: Uint8Array): Promise<Uint8Array> {
  const parts = await OfficePackage.open(bytes);
  const targets = new Map<string, Map<string, string>>();
  const follow = async (part: string): Promise<void> => {
    const shown = new Map<string, string>();
    targets.set(part, shown);
    const slide = part.startsWith("ppt/slides/") ? await parts.text(part) : undefined;
    for (const { id, type, target, isOutside } of await parts.relationships(part)) {
      // A copied slide still refers to the original's chart, without showing it.
      const isLeft = type === "chart" && slide && !slide.includes(`"${id}"`);
      if (isOutside || isLeft || !parts.has(target)) continue;
      shown.set(id, target);
      if (!targets.has(target)) await follow(target);
    }
  };
  await follow("");

  const names = numbered([...targets.keys()]);
  const nameOf = (part = "") => names.get(part) ?? "";
  const zip = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false, extendedTimestamp: false });
  const put = (name: string, content: string | Uint8Array) =>
    zip.add(name, new Uint8ArrayReader(typeof content === "string" ? Buffer.from(content) : content));
  const ofPart = /<Override\b[^>]*?PartName="\/([^"]+)"[^>]*>/g;
  await put(
    TYPES,
    (await parts.text(TYPES)).replace(ofPart, (tag, part) =>
      names.has(part) ? tag.replace(part, nameOf(part)) : "",
    ),
  );
  for (const [part, shown] of targets) {
    if (part === PRESENTATION) await put(part, (await parts.text(part)).replace(SECTIONS, ""));
    else if (part) await put(nameOf(part), await parts.bytes(part));
    const relationships = relationshipsPart(part);
    // Charts from LibreOffice have no file of relationships. pptx-automizer fails without one, so they get an empty
    // one.
    if (part.startsWith("ppt/charts/") && !parts.has(relationships))
      await put(relationshipsPart(nameOf(part)), NO_RELATIONSHIPS);
    if (!parts.has(relationships)) continue;
    const text = (await parts.text(relationships)).replace(/<Relationship\s[^>]*>/g, (tag) => {
      if (/\sTargetMode="External"/.test(tag)) return tag;
      const target = shown.get(/\sId="([^"]*)"/.exec(tag)?.[1] ?? "");
      const path = posix.relative(posix.dirname(`/${part}`), `/${nameOf(target)}`);
      return target ? tag.replace(/(?<=\sTarget=")[^"]*/, encodeURI(path)) : "";
    });
    await put(relationshipsPart(nameOf(part)), text);
  }
  return zip.close();
}

/** Gives the parts of each kind consecutive numbers. Maps the old names to the new ones. */
function numbered(parts: string[]): Map<string, string> {
  const counts = new Map<string, number>();
  const nameOf = (part: string) =>
    part.replace(/^(.*?)\d+(\.\w+)$/, (_, start, end) => {
      const count = (counts.get(start + end) ?? 0) + 1;
      counts.set(start + end, count);
      return `${start}${count}${end}`;
    });
  return new Map(parts.sort(numericOrder.compare).map((part) => [part, nameOf(part)]));
}
