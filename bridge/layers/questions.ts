// The dialogs of a web page are drawn over that page alone, so that the chat and the other tabs stay usable.
import type { ViewAnswer, ViewQuestion } from "../../shared/webViews.ts";
import { desktop, element, layerRoot } from "./layerRoot.ts";
import { keyboard, stage } from "./stageParts.ts";
import { layerTexts } from "./texts.ts";

interface Wording {
  title: string;
  message: string;
  fields?: HTMLElement[];
  yes: string;
  /** The text of the second button. Missing for dialogs that can only be confirmed. */
  no?: string;
}

/** The open dialogs by id, the oldest first. Only that one is shown. */
const questions = new Map<number, { box: HTMLElement; first: HTMLElement; cancel(): void }>();

export function addQuestion(id: number, question: ViewQuestion): void {
  const { title, message, fields = [], yes, no } = wordingOf(question);
  const answer = (accepted: boolean) => {
    const texts = [...form.querySelectorAll("input")].map(({ value }) => value);
    desktop.post("stage:answer", id, { accepted, texts } satisfies ViewAnswer);
    removeQuestion(id);
  };
  const cancel = () => answer(false);
  const yesButton = element("button", { type: "submit" }, yes);
  const noButton = no === undefined ? undefined : element("button", { type: "button", onclick: cancel }, no);
  const form = element(
    "form",
    {},
    element("h2", {}, title),
    element("p", { hidden: !message }, message),
    ...fields,
    element("footer", {}, noButton ?? "", yesButton),
  );
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    answer(true);
  });
  const box = element(
    "div",
    { className: "question", role: "alertdialog", ariaLabel: title, tabIndex: -1 },
    form,
  );
  // A question about a permission doesn't focus a button: a key that the user was typing into the page would grant it.
  const first = question.kind === "permission" ? box : (form.querySelector("input") ?? yesButton);
  questions.set(id, { box, first, cancel });
  const hadKeyboard = stage.contains(layerRoot.activeElement);
  stage.append(box);
  showOldest(hadKeyboard && questions.size === 1);
}

export function removeQuestion(id: number): void {
  const box = questions.get(id)?.box;
  if (!box) return;
  const hadKeyboard = box.contains(layerRoot.activeElement);
  questions.delete(id);
  box.remove();
  showOldest(hadKeyboard);
}

/** `focus` says whether the dialog takes the keyboard, which it must not while the user types elsewhere. */
function showOldest(focus: boolean): void {
  for (const [index, { box }] of [...questions.values()].entries()) box.hidden = index > 0;
  keyboard.disabled = questions.size > 0;
  if (focus && !focusQuestion()) keyboard.focus({ preventScroll: true });
}

/** Returns whether there is a question. */
export function focusQuestion(): boolean {
  const [oldest] = questions.values();
  oldest?.first.focus();
  if (oldest?.first instanceof HTMLInputElement) oldest.first.select();
  return oldest !== undefined;
}

export function hearQuestionKey({ type, key, isComposing }: KeyboardEvent): void {
  const [oldest] = questions.values();
  if (type === "keydown" && key === "Escape" && !isComposing) oldest?.cancel();
}

function wordingOf(question: ViewQuestion): Wording {
  const t = layerTexts();
  const site = question.site.replace(/^https?:\/\//, "");
  switch (question.kind) {
    case "alert":
      return { title: t.says(site), message: question.message, yes: t.ok };
    case "confirm":
      return { title: t.says(site), message: question.message, yes: t.ok, no: t.cancel };
    case "prompt": {
      const { message, proposal } = question;
      const fields = [element("input", { value: proposal, ariaLabel: message || t.says(site) })];
      return { title: t.says(site), message, fields, yes: t.ok, no: t.cancel };
    }
    case "leave":
      return { title: t.leaveTitle(site), message: t.leaveMessage, yes: t.leave, no: t.stay };
    case "print":
      return { title: t.printTitle, message: t.printMessage, yes: t.ok };
    case "password":
      return {
        title: t.passwordTitle(site),
        message: question.site.startsWith("http:") ? t.notPrivate : "",
        fields: [
          element("label", {}, t.userName, element("input", { autocomplete: "off", spellcheck: false })),
          element("label", {}, t.password, element("input", { type: "password", autocomplete: "off" })),
        ],
        yes: t.signIn,
        no: t.cancel,
      };
    case "permission":
      return {
        title: t.permissionTitle(site),
        message: t.permissions[question.permission],
        yes: t.allow,
        no: t.refuse,
      };
  }
}
