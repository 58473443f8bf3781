/**
 * Makes forms work in widgets. The sandboxed frame may not send forms, so the browser doesn't even fire `submit` for
 * the widget's own script. This does.
 */
export function followForms(): void {
  addEventListener("click", (event) => {
    const button = event.target instanceof Element ? event.target.closest("button, input") : null;
    if (event.defaultPrevented || !isSubmitter(button) || !button.form) return;
    event.preventDefault();
    submit(button.form, button);
  });
  addEventListener("keydown", (event) => {
    const { target } = event;
    if (event.key !== "Enter" || event.defaultPrevented || event.isComposing) return;
    const form = target instanceof HTMLInputElement ? target.form : null;
    // If the form has a submit button, the browser clicks that one on Enter, and the click listener above submits.
    if (form && ![...form.elements].some(isSubmitter)) submit(form);
  });
}

type Submitter = HTMLButtonElement | HTMLInputElement;

function isSubmitter(element: Element | null): element is Submitter {
  const { type } = Object(element);
  return element?.matches("button, input") === true && (type === "submit" || type === "image");
}

function submit(form: HTMLFormElement, submitter?: Submitter): void {
  const isChecked = !form.noValidate && !submitter?.formNoValidate;
  if (isChecked && !form.reportValidity()) return;
  form.dispatchEvent(new SubmitEvent("submit", { bubbles: true, cancelable: true, submitter }));
}
