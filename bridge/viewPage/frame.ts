import type { Rectangle } from "../../shared/Rectangle.ts";
import type { FrameReport } from "../../shared/webViews.ts";

declare const tavoViewReport: (text: string) => void;

export function report(message: FrameReport): void {
  tavoViewReport(JSON.stringify(message));
}

const listeners: [string, EventListener][] = [];

/** Adds a listener that gets an event before the page does. */
export function listen<Heard extends Event>(type: string, listener: (event: Heard) => void): void {
  listeners.push([type, listener as EventListener]);
  addEventListener(type, listener as EventListener, true);
}

// Rich text editors fill their frames with `document.open`, which removes every listener. It also replaces the root
// element, so the listeners are added again then.
new MutationObserver(() => {
  for (const [type, listener] of listeners) addEventListener(type, listener, true);
}).observe(document, { childList: true });

/**
 * Calls `act` after the page's own listeners and before the browser's default action, even if the page stops the
 * event's propagation.
 */
export function afterPage(event: Event, act: () => void): void {
  const done = new AbortController();
  for (const node of event.composedPath()) {
    const atNode = (heard: Event) => {
      if (heard !== event || !(event.cancelBubble || node === window)) return;
      done.abort();
      act();
    };
    node.addEventListener(event.type, atNode, { signal: done.signal });
  }
  setTimeout(() => done.abort());
}

/** The element that the event began at, even inside an open shadow root. */
export function targetOf(event: Event): Element | undefined {
  return event.composedPath().find((node) => node instanceof Element);
}

export function focusedElement(): Element | null {
  let element = document.activeElement;
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
  return element;
}

export function placeOf(target: Element | Range): Rectangle {
  const { x, y, width, height } = target.getBoundingClientRect();
  return { x, y, width, height };
}

export function isTextField(
  element: Element | null | undefined,
): element is HTMLInputElement | HTMLTextAreaElement {
  return (
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement &&
      /^(text|search|url|tel|email|password|number)$/.test(element.type))
  );
}
