import { createElement, type IconNode, Mic, MicOff, SendHorizontal } from "lucide";
import type { Session } from "./Session.ts";
import { textsOfPage } from "./texts.ts";

/** The avatar's start button, microphone button and text box. */
export class Controls {
  readonly element = document.createElement("div");
  readonly #session: Session;
  readonly #texts = textsOfPage();
  readonly #start = button("marlun-start", this.#texts.start);
  readonly #microphone = button("marlun-microphone");
  readonly #problem = document.createElement("p");

  constructor(session: Session) {
    this.#session = session;
    this.element.className = "marlun-controls";
    this.#start.append(this.#texts.start);
    this.#start.onclick = () => session.listen();
    this.#microphone.onclick = () => this.#toggleMicrophone();
    this.#problem.className = "marlun-problem";
    const row = document.createElement("div");
    row.append(this.#microphone, this.#chatBox());
    this.element.append(this.#start, row, this.#problem);
    this.update();
  }

  update(): void {
    const { ears, hasSpeech, isStarted } = this.#session;
    const { microphoneOff, microphoneOn } = this.#texts;
    this.#start.hidden = isStarted;
    this.#microphone.hidden = !hasSpeech;
    if (this.#microphone.ariaPressed !== String(ears.areOpen)) {
      this.#microphone.ariaPressed = String(ears.areOpen);
      this.#microphone.ariaLabel = ears.areOpen ? microphoneOff : microphoneOn;
      this.#microphone.replaceChildren(icon(ears.areOpen ? Mic : MicOff));
    }
    this.#microphone.ariaBusy = String(ears.areOpen && !ears.areReady);
    this.#problem.textContent = ears.problem;
  }

  #toggleMicrophone(): void {
    const { ears } = this.#session;
    if (ears.areOpen) ears.close();
    else this.#session.listen();
  }

  #chatBox(): HTMLFormElement {
    const form = document.createElement("form");
    form.className = "component-item ContentBox";
    const input = document.createElement("input");
    input.placeholder = this.#session.hasSpeech ? this.#texts.placeholder : this.#texts.noSpeech;
    input.ariaLabel = this.#texts.placeholder;
    const send = button("marlun-send", this.#texts.send);
    send.type = "submit";
    send.append(icon(SendHorizontal));
    form.append(input, send);
    form.onsubmit = (event) => {
      event.preventDefault();
      const text = input.value.trim();
      input.value = "";
      const giveBack = () => {
        input.value = text;
      };
      if (text) this.#session.write(text, giveBack);
    };
    return form;
  }
}

function button(className: string, label = ""): HTMLButtonElement {
  const element = document.createElement("button");
  element.type = "button";
  element.className = className;
  element.ariaLabel = label;
  return element;
}

function icon(node: IconNode): SVGElement {
  return createElement(node, { "aria-hidden": "true" });
}
