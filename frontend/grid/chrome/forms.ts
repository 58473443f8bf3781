/*
 * Provides the parts of a form dialog: buttons, selects and labelled rows, a text field that
 * checks itself, and a modal that ties them together. The caller of `Modal` supplies the rows and,
 * separately, the fields to check. Showing the modal clears old errors; submitting it validates
 * the fields in order, and only when they pass does the dialog close and `save` run.
 */
import { button, h, textInput, uniqueId } from "../dom/elements.ts";
import { icon } from "../dom/icons.ts";
import { t } from "../texts/locale.ts";

/**
 * The name selects both the translated text and the look: `save` and `ok` are drawn as the primary
 * button.
 */
export function gridButton(
  name: "cancel" | "remove" | "save" | "ok",
  onClick: () => void,
): HTMLButtonElement {
  const isMain = name === "save" || name === "ok";
  return button(isMain ? "button button-primary" : "button", {}, onClick, t(`button.${name}`));
}

export function formSelect<Value extends string>(
  label: string,
  values: readonly Value[],
  titleOf: (value: Value) => string,
): HTMLSelectElement {
  const options = values.map((value) => h("option", "", { value }, titleOf(value)));
  return h("select", "field", { "aria-label": label }, ...options);
}

export function formRow(label: string, ...controls: HTMLElement[]): HTMLElement {
  return h(
    "div",
    "form-row",
    {},
    h("span", "form-label", {}, `${label}:`),
    h("div", "form-controls", {}, ...controls),
  );
}

interface Rule {
  required: boolean;
  /**
   * Asked only about trimmed text that is not empty; without it such text is accepted.
   */
  matches?(text: string): boolean;
}

/** A text field that says beneath itself why its text is refused. */
export class FormField {
  readonly el: HTMLElement;
  readonly input: HTMLInputElement;
  readonly #message = h("span", "field-message", { id: uniqueId() });
  readonly #rule: Rule;

  constructor(label: string, placeholder: string, rule: Rule) {
    this.#rule = rule;
    this.input = textInput("field", label, { placeholder, "aria-describedby": this.#message.id });
    // Typing withdraws the error at once. Assigning `value` from code fires no `input` event, so
    // an earlier error stays until `showError` or `validate` runs.
    this.input.addEventListener("input", () => this.showError(""));
    this.el = h("div", "form-field", {}, this.input, this.#message);
  }

  /**
   * Trimmed on reading, so a field holding only spaces counts as empty.
   */
  get value(): string {
    return this.input.value.trim();
  }

  set value(text: string) {
    this.input.value = text;
  }

  /**
   * Empty text is judged by `required` alone, so an optional empty field passes even if `matches`
   * would refuse "". A refused field takes the focus.
   */
  validate(): boolean {
    const { required, matches = () => true } = this.#rule;
    let error = "";
    if (this.value === "") error = required ? t("validation.required") : "";
    else if (!matches(this.value)) error = t("validation.notMatch");
    this.showError(error);
    if (error) this.input.focus();
    return error === "";
  }

  showError(text: string): void {
    this.#message.textContent = text;
    this.input.ariaInvalid = String(text !== "");
  }
}

interface ModalParts {
  title: string;
  rows: HTMLElement[];
  /** Checked in this order before saving. Hidden fields are skipped. */
  fields: FormField[];
  save(): void;
  remove(): void;
}

/**
 * A form with Cancel, Remove and Save. It is a `<dialog>` element, because the browser keeps the keyboard focus inside
 * and returns it when the dialog closes.
 */
export class Modal {
  readonly el: HTMLDialogElement;
  readonly #fields: FormField[];

  constructor({ title, rows, fields, save, remove }: ModalParts) {
    this.#fields = fields;
    // Makes a click handler that closes the dialog first and then acts, so the browser has already
    // returned the focus when `save` or `remove` runs.
    const closing = (act?: () => void) => () => {
      this.el.close();
      act?.();
    };
    // `every` stops at the first refusal, so one field at a time shows a new error and gets the
    // focus, and the dialog stays open.
    const trySave = () => fields.every((field) => field.el.hidden || field.validate()) && closing(save)();
    // The click handler is empty because a submit button fires the form's `submit` event. Enter in
    // a text field takes the same path.
    const saveButton = gridButton("save", () => {});
    saveButton.type = "submit";
    const buttons = h(
      "div",
      "buttons",
      {},
      gridButton("cancel", closing()),
      gridButton("remove", closing(remove)),
      saveButton,
    );
    const form = h("form", "", {}, h("h2", "modal-title", {}, title), ...rows, buttons);
    form.addEventListener("submit", (event) => {
      // Without this the browser would submit the form itself and load a page.
      event.preventDefault();
      trySave();
    });
    const close = button(
      "tool modal-close",
      { "aria-label": t("findReplace.close") },
      closing(),
      icon("close"),
    );
    this.el = h("dialog", "modal", { "aria-label": title }, form, close);
  }

  show(): void {
    for (const field of this.#fields) field.showError("");
    this.el.showModal();
    this.#fields[0]?.input.focus();
  }
}
