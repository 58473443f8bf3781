import type { ShownPage } from "../../../../shared/pageAutomation.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";

/** What the user sees of the page while one call is carried out. */
export class PageLooks {
  #count = 0;
  #first: number | undefined;
  /** The page has set timers or asked a server since the first look, and may show later what comes of that. */
  mayChange = false;

  /** What it has shown last, as long as nothing has been done since. */
  lines: string[] | undefined;

  async lookAt(page: AutomatedPage, isLast = false): Promise<string[]> {
    return this.note(await page.read(isLast ? "shownNext" : "shown"), page);
  }

  /** For actions that have looked themselves. */
  note({ lines, timer }: ShownPage, page: AutomatedPage): string[] {
    // Each look sets a timer of its own.
    const begun = timer - this.#count++ + page.view.requests;
    this.#first ??= begun;
    this.mayChange = begun !== this.#first;
    this.lines = lines;
    return lines;
  }
}
