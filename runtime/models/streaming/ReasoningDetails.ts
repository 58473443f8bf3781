type Detail = Record<string, unknown>;

/** The members that arrive piece by piece. */
const growing = ["text", "summary", "data"];

/** Puts together the reasoning that OpenRouter passes on from other vendors, for them to read again. */
export class ReasoningDetails {
  readonly #details: Detail[] = [];

  /** Answers all that has arrived, as JSON. */
  add(pieces: Detail[]): string {
    for (const piece of pieces) {
      const known = this.#details.find(
        (detail) => detail.type === piece.type && (detail.index ?? 0) === (piece.index ?? 0),
      );
      if (!known) {
        this.#details.push({ ...piece });
        continue;
      }
      for (const [name, value] of Object.entries(piece)) {
        if (growing.includes(name) && typeof value === "string") known[name] = `${known[name] ?? ""}${value}`;
        else if (value !== null) known[name] = value;
      }
    }
    return JSON.stringify(this.#details);
  }
}
