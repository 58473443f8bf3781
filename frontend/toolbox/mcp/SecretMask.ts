const DOTS = "••••••";
const STRING = String.raw`"(?:[^"\\\n]|\\.)*"`;

/** Matches a name with its text value. Also matches a string alone, so that no match can begin in the middle of one. */
const MEMBER = new RegExp(`(${STRING}\\s*:\\s*)(${STRING})|${STRING}`, "g");
const SECRET_BLOCK = new RegExp(`"(?:env|headers)"\\s*:\\s*\\{(?:${STRING}|[^"{}])*`, "g");
const MASK = new RegExp(`"${DOTS}#(\\d+)"`, "g");

/** Shorter values are ordinary settings, which may occur elsewhere in the text by chance. */
const SHORTEST_SECRET = 10;

/**
 * Hides the secret values in a JSON text while somebody edits it, so the text may be incomplete. Each mask has a
 * number, by which its value comes back even if the user has moved the mask.
 */
export class SecretMask {
  readonly #scope: "all values" | "env and headers";
  /** The hidden values as JSON strings, with their quotes. */
  readonly #literals: string[] = [];

  constructor(scope: "all values" | "env and headers") {
    this.#scope = scope;
  }

  hide(text: string): string {
    const hidden =
      this.#scope === "all values"
        ? this.#hideValues(text)
        : text.replace(SECRET_BLOCK, (block) => this.#hideValues(block));
    // If the user deletes a bracket or quote, the patterns above no longer find the values. Those that were hidden
    // before have to stay hidden.
    return this.#literals.reduce(
      (rest, literal) =>
        literal.length < SHORTEST_SECRET ? rest : rest.replaceAll(literal, this.#maskOf(literal)),
      hidden,
    );
  }

  reveal(text: string): string {
    return text.replace(MASK, (mask, number) => this.#literals[number - 1] ?? mask);
  }

  #hideValues(text: string): string {
    return text.replace(MEMBER, (whole, name?: string, literal = "") =>
      name === undefined || literal === '""' || holdsMask(literal) ? whole : name + this.#maskOf(literal),
    );
  }

  #maskOf(literal: string): string {
    const number = this.#literals.indexOf(literal) + 1 || this.#literals.push(literal);
    return `"${DOTS}#${number}"`;
  }
}

/**
 * Whether the text contains a mask, or what is left of one that somebody has typed into. Such a text must not be saved
 * as a value.
 */
export function holdsMask(text: string): boolean {
  return text.includes("•••");
}
