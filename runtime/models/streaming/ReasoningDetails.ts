type Detail = Record<string, unknown>;

/** The members whose text arrives in pieces. All others are complete at once. */
const growing = ["text", "summary", "data"];

/** Joins the pieces of reasoning that OpenRouter passes on. The model's vendor wants it back with the next request. */
export class ReasoningDetails {
  readonly #details: Detail[] = [];

  /** Adds pieces. Gives all reasoning that has arrived so far, as JSON. */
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
