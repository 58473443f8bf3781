const SCRIPT = /\b(?:python3?|py|node)\b/;
const DOCUMENT = /(["'])[^"'\n]*?([^"'\n/\\]+\.(?:xls[xm]|docx|pptx|csv))\1/gi;

export const runsScript = (command: string): boolean => SCRIPT.test(command);

/** The document that a command line with a script in it names last, where it saves it. */
export function documentOfScript(command: string): string | undefined {
  return runsScript(command) ? [...command.matchAll(DOCUMENT)].at(-1)?.[2] : undefined;
}
