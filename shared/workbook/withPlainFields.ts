import { OfficePackage, type PartChanges } from "./OfficePackage.ts";

const fieldSign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;

/**
 * Changes a Word document for the library that draws it. The library would leave out each `w:fldSimple`, the content of
 * a `w:sdt` around rows, cells or paragraphs of a table, text that was moved while changes were tracked, and the
 * non-breaking hyphen of "TB-12".
 */
export async function withPlainFields(document: Uint8Array): Promise<Uint8Array> {
  const parts = await OfficePackage.open(document);
  const pages: PartChanges = new Map();
  for (const name of parts.names.filter((part) => /^word\/(document|header|footer)\d*\.xml$/.test(part)))
    pages.set(
      name,
      (await parts.text(name))
        .replace(/<\/?w:(sdt(Content)?|customXml|moveTo|dir|bdo)\b[^>]*>/g, "")
        .replaceAll("<w:noBreakHyphen/>", "<w:t>-</w:t>")
        .replaceAll("<w:cr/>", "<w:br/>")
        .replace(/<w:ptab\b[^>]*>/g, "<w:tab/>")
        .replace(
          /<w:fldSimple\b[^>]*w:instr="([^"]*)"[^>]*(?<!\/)>/g,
          `${fieldSign("begin")}<w:r><w:instrText>$1</w:instrText></w:r>${fieldSign("separate")}`,
        )
        .replaceAll("</w:fldSimple>", fieldSign("end")),
    );
  return parts.with(pages);
}
