const DOTS = "••••••";
const STRING = String.raw`"(?:[^"\\\n]|\\.)*"`;

/** A name with its text; a string by itself is matched too, so that no match begins inside one. */
const MEMBER = new RegExp(`(${STRING}\\s*:\\s*)(${STRING})|${STRING}`, "g");
const SECRET_BLOCK = new RegExp(`"(?:env|headers)"\\s*:\\s*\\{(?:${STRING}|[^"{}])*`, "g");
const MASK = new RegExp(`"${DOTS}#(\\d+)"`, "g");

/** Shorter values are settings, and may stand elsewhere by chance. */
const SHORTEST_SECRET = 10;

/**
 * Hides the values in a JSON text that somebody is editing, and so may be broken. Each mask has a number, by which
 * its value comes back wherever the mask has been moved to.
 */
export class SecretMask {
  readonly #scope: "all values" | "env and headers";
  /** As they were written, quotes and all. */
  readonly #literals: string[] = [];

  constructor(scope: "all values" | "env and headers") {
    this.#scope = scope;
  }

  hide(text: string): string {
    const hidden =
      this.#scope === "all values"
        ? this.#hideValues(text)
        : text.replace(SECRET_BLOCK, (block) => this.#hideValues(block));
    // A lost bracket or quote must not bring to light what was hidden before.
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

/** What is left of a mask that somebody has typed into must not be saved as the value. */
export function holdsMask(text: string): boolean {
  return text.includes("•••");
}
