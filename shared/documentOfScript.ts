const SCRIPT = /\b(?:python3?|node|openpyxl|docx)\b/;
const DOCUMENT = /(["'])[^"'\n]*?([^"'\n/\\]+\.(?:xls[xm]|docx|pptx|csv))\1/gi;

/** The document that a command line with a script in it names last, where it saves it. */
export function documentOfScript(command: string): string | undefined {
  if (!SCRIPT.test(command)) return undefined;
  return [...command.matchAll(DOCUMENT)].at(-1)?.[2];
}
