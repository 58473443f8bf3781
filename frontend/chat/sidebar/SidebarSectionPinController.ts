export const SECTION_ATTRIBUTE = "data-sidebar-section";

/** Tells which section of a scrolling list is at the upper edge of its visible part. */
export class SidebarSectionPinController {
  readonly #viewport: HTMLElement;
  readonly #onSectionChange: (sectionId: string) => void;
  readonly #observer = new ResizeObserver(() => this.#schedule());
  #frame = 0;
  #sectionId: string | undefined;

  constructor(viewport: HTMLElement, onSectionChange: (sectionId: string) => void) {
    this.#viewport = viewport;
    this.#onSectionChange = onSectionChange;
  }

  start(): void {
    this.#viewport.addEventListener("scroll", this.#schedule, { passive: true });
    // Watch the children of the viewport: every change of the list changes the height of one of them.
    for (const element of this.#viewport.children) this.#observer.observe(element);
    this.#measure();
  }

  stop(): void {
    this.#viewport.removeEventListener("scroll", this.#schedule);
    this.#observer.disconnect();
    cancelAnimationFrame(this.#frame);
  }

  readonly #schedule = () => {
    cancelAnimationFrame(this.#frame);
    this.#frame = requestAnimationFrame(() => this.#measure());
  };

  #measure(): void {
    const sections = [...this.#viewport.querySelectorAll(`[${SECTION_ATTRIBUTE}]`)];
    const edge = this.#viewport.getBoundingClientRect().top;
    const passed =
      this.#viewport.scrollTop > 0
        ? sections.findLast((section) => section.getBoundingClientRect().top <= edge)
        : undefined;
    const id = (passed ?? sections[0])?.getAttribute(SECTION_ATTRIBUTE);
    if (!id || id === this.#sectionId) return;
    this.#sectionId = id;
    this.#onSectionChange(id);
  }
}
