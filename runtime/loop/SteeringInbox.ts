/** Holds what the user sends into a running turn until the turn takes it in. */
export class SteeringInbox<Message> {
  #waiting: Message[] | undefined;

  open(): void {
    this.#waiting = [];
  }

  /** False when no turn will take the message in. */
  put(message: Message): boolean {
    this.#waiting?.push(message);
    return this.#waiting !== undefined;
  }

  take(): Message[] {
    return this.#waiting?.splice(0) ?? [];
  }

  /** Closes unless something waits, in one step: no message can slip in behind the turn's end. */
  closeIfEmpty(): boolean {
    if (this.#waiting?.length) return false;
    this.#waiting = undefined;
    return true;
  }

  close(): Message[] {
    const rest = this.take();
    this.#waiting = undefined;
    return rest;
  }
}
