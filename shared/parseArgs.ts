const ESCAPABLE = /[ \t"']/;

/**
 * Splits a line of arguments much as a shell does. A backslash escapes only a blank, a tab or a quote: everywhere
 * else it belongs to a Windows path.
 */
export function parseArgs(text: string): string[] {
  const args: string[] = [];
  /**
   * The argument that is being read; `undefined` between two arguments. It may be empty, since a pair of quotes with
   * nothing inside is an argument too.
   */
  let current: string | undefined;
  let quote: string | undefined;
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    if (character === "\\" && quote !== "'" && ESCAPABLE.test(text.charAt(index + 1))) {
      current = (current ?? "") + text.charAt(++index);
    } else if (character === quote) {
      quote = undefined;
    } else if (quote || !ESCAPABLE.test(character)) {
      current = (current ?? "") + character;
    } else if (character === '"' || character === "'") {
      quote = character;
      current ??= "";
    } else if (current !== undefined) {
      args.push(current);
      current = undefined;
    }
  }
  return current === undefined ? args : [...args, current];
}

/** A line that `parseArgs` reads back as these arguments. */
export function formatArgs(args: readonly string[]): string {
  return args.map(quoted).join(" ");
}

function quoted(argument: string): string {
  if (/^[^\s"']*[^\s"'\\]$/.test(argument)) return argument;
  if (!/"|\\([ \t']|$)/.test(argument)) return `"${argument}"`;
  // Only between single quotes does every character stand for itself.
  return `'${argument.replaceAll("'", `'"'"'`)}'`;
}
