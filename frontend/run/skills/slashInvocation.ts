/** A "/" at the start or after white space, and the name that follows it. */
const SLASH_TOKEN = /(?<=^|\s)\/([^\s/]+)/g;

/** The skills that a message calls with "/name", and what else it says. */
export function readSlashInvocation(text: string): { names: string[]; args: string } {
  const names = [...text.matchAll(SLASH_TOKEN)].map(([, name]) => name as string);
  const args = text
    .replace(SLASH_TOKEN, "")
    .replace(/[ \t]{2,}/g, " ")
    .trim();
  return { names, args };
}
