/** Splits "/name words"; the name ends at the first space. */
export function slashCommand(text: string): { name: string; words: string } | undefined {
  const [, name, words = ""] = /^\/([^ ]+) *(.*)$/s.exec(text) ?? [];
  return name ? { name, words } : undefined;
}
