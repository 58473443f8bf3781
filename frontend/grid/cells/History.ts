/**
 * Moves whole states between two stacks: undo and redo hand back one state and keep the caller's
 * current one on the other stack.
 */
const MOST_STEPS = 100;

export class History<State> {
  readonly #past: State[] = [];
  #future: State[] = [];

  /** Records the state before a change. */
  add(before: State): void {
    this.#past.push(before);
    if (this.#past.length > MOST_STEPS) this.#past.shift();
    this.#future = [];
  }

  canUndo(): boolean {
    return this.#past.length > 0;
  }

  canRedo(): boolean {
    return this.#future.length > 0;
  }

  undo(current: State): State | undefined {
    // Without this check, an undo that returns undefined would still leave a state to redo.
    if (this.canUndo()) this.#future.push(current);
    return this.#past.pop();
  }

  redo(current: State): State | undefined {
    if (this.canRedo()) this.#past.push(current);
    return this.#future.pop();
  }
}
