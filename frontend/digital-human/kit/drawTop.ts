import { Controls } from "./Controls.ts";
import { Figure } from "./Figure.ts";
import type { Session } from "./Session.ts";

/** Draws the avatar, its captions and the user's controls. They are removed when the session ends. */
export function drawTop(layer: HTMLElement, session: Session): void {
  const view = document.createElement("div");
  view.className = "designer-view";
  const room = document.createElement("div");
  room.className = "marlun-room";
  const figure = new Figure();
  const caption = document.createElement("p");
  caption.className = "multi-bubble";
  caption.setAttribute("role", "status");
  const controls = new Controls(session);
  const foot = document.createElement("div");
  foot.className = "marlun-foot";
  foot.append(caption, controls.element);
  room.append(figure.element, foot);
  view.append(room);
  layer.replaceChildren(view);

  session.onRender("change", () => {
    const { voice, isStarted } = session;
    if (caption.textContent !== (voice.line ?? "")) caption.textContent = voice.line ?? "";
    if (voice.line === undefined) figure.fallSilent();
    else figure.speak(() => voice.level);
    if (isStarted) figure.wave();
    controls.update();
  });

  const closeEars = () => session.ears.close();
  // Close the microphone when the avatar is out of sight: nobody who does not see it expects to be heard.
  const sight = new IntersectionObserver(([entry]) => !entry?.isIntersecting && closeEars());
  sight.observe(layer);
  const onVisibility = () => document.hidden && closeEars();
  document.addEventListener("visibilitychange", onVisibility);

  session.onRender("end", () => {
    sight.disconnect();
    document.removeEventListener("visibilitychange", onVisibility);
    figure.dispose();
    view.remove();
  });
}
