const HOLD_MS = 1000;

/** Shows a scroll bar while its area moves and for a moment after. */
export function installScrollIndicator(): void {
  const timers = new Map<Element, ReturnType<typeof setTimeout>>();
  const onScroll = ({ target }: Event) => {
    if (!(target instanceof Element) || !target.classList.contains("overlay-scroll")) return;
    target.classList.add("is-scrolling");
    clearTimeout(timers.get(target));
    const hide = () => {
      target.classList.remove("is-scrolling");
      timers.delete(target);
    };
    timers.set(target, setTimeout(hide, HOLD_MS));
  };
  document.addEventListener("scroll", onScroll, { capture: true, passive: true });
}
