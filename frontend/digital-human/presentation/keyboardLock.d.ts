/** Only Chromium has `navigator.keyboard`, so it is missing in TypeScript's own types. */
interface Navigator {
  readonly keyboard?: { lock(keys: string[]): Promise<void>; unlock(): void };
}
