import { extname } from "node:path";

/** Document types that are no texts, each with the name of the skill that usually works on it. */
const SKILLS = new Map([
  ["pdf", "pdf"],
  ["doc", "docx"],
  ["docx", "docx"],
  ["xls", "xlsx"],
  ["xlsx", "xlsx"],
  ["xlsm", "xlsx"],
  ["ppt", "pptx"],
  ["pptx", "pptx"],
]);

export function skillFor(file: string): string | undefined {
  return SKILLS.get(extname(file).slice(1).toLowerCase());
}
