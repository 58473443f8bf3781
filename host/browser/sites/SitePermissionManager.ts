import type { PermissionRequest } from "../../../desktop/views/View.ts";

/** A site gets a permission only when the user allows it. His answer holds until the program ends. */
export class SitePermissionManager {
  /** Answers by site and permission. Open questions are among them, so that a page that asks twice shows only one. */
  readonly #answers = new Map<string, Promise<boolean | undefined>>();

  async decide({ view, origin, permission }: PermissionRequest): Promise<boolean> {
    const key = `${origin} ${permission}`;
    const asked = this.#answers.get(key) ?? view.askPermission(origin, permission).catch(() => undefined);
    this.#answers.set(key, asked);
    const answer = await asked;
    if (answer === undefined) this.#answers.delete(key);
    return answer === true;
  }
}
