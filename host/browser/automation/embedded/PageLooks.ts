import type { ShownPage } from "../../../../shared/pageAutomation.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";

/** What the user sees of the page while one call is carried out. */
export class PageLooks {
  #count = 0;
  #first: number | undefined;
  /** The page has set timers or asked a server since the first look, and may show later what comes of that. */
  mayChange = false;

  /** Where an action has already told what the page shows now. */
  latest: ShownPage | undefined;

  async linesOf(page: AutomatedPage, isLast?: boolean): Promise<string[]> {
    const { lines, timer } = this.latest ?? (await page.read(isLast ? "shownNext" : "shown"));
    this.latest = undefined;
    // Each look sets a timer of its own.
    const begun = timer - this.#count++ + page.view.requests;
    this.#first ??= begun;
    this.mayChange = begun !== this.#first;
    return lines;
  }
}
