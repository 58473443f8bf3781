import { Signal } from "../../../shared/Signal.ts";

export interface ConfirmationOptions {
  title: string;
  message: string;
  confirmText?: string;
  cancelText?: string;
  /** "danger" for actions that destroy something, such as a deletion. */
  variant?: "normal" | "danger";
  startsOnCancel?: boolean;
  /** A third button. Choosing it does not confirm the question. */
  alternative?: { text: string; choose: () => void };
}

interface ConfirmationRequest {
  id: number;
  options: ConfirmationOptions;
  settle: (confirmed: boolean) => void;
}

/** Questions from any code to the user, answered one after another in the order they were asked. */
export class FrontendConfirmationService {
  readonly #changed = new Signal();
  readonly #queue: ConfirmationRequest[] = [];
  #nextId = 1;

  confirm(options: ConfirmationOptions): Promise<boolean> {
    return new Promise((settle) => {
      this.#queue.push({ id: this.#nextId++, options, settle });
      this.#changed.emit();
    });
  }

  /** Answers the question with this id. Does nothing if it has been answered already. */
  resolve(id: number, confirmed: boolean): void {
    const [shown] = this.#queue;
    if (shown?.id !== id) return;
    this.#queue.shift();
    shown.settle(confirmed);
    this.#changed.emit();
  }

  readonly subscribe = (listener: () => void): (() => void) => this.#changed.on(listener);

  readonly getSnapshot = (): ConfirmationRequest | undefined => this.#queue[0];
}

export const frontendConfirmationService = new FrontendConfirmationService();

export function requestFrontendConfirmation(options: ConfirmationOptions): Promise<boolean> {
  return frontendConfirmationService.confirm(options);
}
