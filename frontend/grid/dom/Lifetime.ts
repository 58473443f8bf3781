type Stop = () => void;

/**
 * Everything of one grid that lives outside its own elements: listeners of the window, observers, frames and timers.
 * Most methods return a function that stops what they have started. `end` stops all when the grid is destroyed.
 */
export class Lifetime {
  readonly #stops = new Set<Stop>();
  #ended = false;

  get ended(): boolean {
    return this.#ended;
  }

  listen<Name extends keyof WindowEventMap>(
    name: Name,
    handler: (event: WindowEventMap[Name]) => void,
  ): Stop {
    // In the capture phase, so that no element of the page can keep an event from us.
    window.addEventListener(name, handler, true);
    return this.#own(() => window.removeEventListener(name, handler, true));
  }

  /** Follows the mouse over the whole window until its button is released. */
  trackPointer(onMove: (event: MouseEvent) => void, onUp: (event: MouseEvent) => void): void {
    const stopMoves = this.listen("mousemove", onMove);
    const stopRelease = this.listen("mouseup", (event) => {
      stopMoves();
      stopRelease();
      onUp(event);
    });
  }

  observeSize(element: Element, onResize: () => void): Stop {
    const observer = new ResizeObserver(onResize);
    observer.observe(element);
    return this.#own(() => observer.disconnect());
  }

  nextFrame(run: () => void): Stop {
    return this.#once(run, requestAnimationFrame, cancelAnimationFrame);
  }

  after(milliseconds: number, run: () => void): Stop {
    return this.#once(run, (due) => window.setTimeout(due, milliseconds), clearTimeout);
  }

  end(): void {
    this.#ended = true;
    for (const stop of this.#stops) stop();
  }

  #once(run: () => void, request: (due: () => void) => number, cancel: (id: number) => void): Stop {
    const id = request(() => {
      stop();
      run();
    });
    const stop = this.#own(() => cancel(id));
    return stop;
  }

  #own(switchOff: Stop): Stop {
    const stop = () => {
      if (this.#stops.delete(stop)) switchOff();
    };
    this.#stops.add(stop);
    if (this.#ended) stop();
    return stop;
  }
}
