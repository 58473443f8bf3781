/** Of Markdown. Names of files often have brackets of their own. */
export const LINK = /!?\[([^[\]\n]+)\]\(([^()\n]*(?:\([^()\n]*\)[^()\n]*)*)\)/g;

const LOCAL_TARGET = /^(?:file:|[/~]|[a-z]:[\\/])|^(?!\w+:\/\/).*\.md(?:#.*)?$/i;

/** Nobody in a chat can open the user's files or pages of his knowledge base: of a link to one its words stay. */
export function withoutLocalLinks(markdown: string): string {
  return markdown.replace(LINK, (link, label, target) => (LOCAL_TARGET.test(target) ? label : link));
}
