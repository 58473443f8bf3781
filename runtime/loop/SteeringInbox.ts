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

  get isEmpty(): boolean {
    return !this.#waiting?.length;
  }

  take(): Message[] {
    return this.#waiting?.splice(0) ?? [];
  }

  /** Closes the inbox if no message waits. It does so in one step: a message that came in between would be lost. */
  closeIfEmpty(): boolean {
    if (!this.isEmpty) return false;
    this.#waiting = undefined;
    return true;
  }

  close(): Message[] {
    const rest = this.take();
    this.#waiting = undefined;
    return rest;
  }
}
