/** Only Chromium has it, and the type library does not know it. */
interface Navigator {
  readonly keyboard?: { lock(keys: string[]): Promise<void>; unlock(): void };
}
