/*
 * Lets the user edit a validation rule: a range, a type, an operator and the values to compare
 * with. `open` copies an existing rule into the fields, and `#showFields` then hides those that
 * the type and operator do not need. Saving reads the fields back through `#validator`, which
 * relies on that hidden state to tell which values count. So `#showFields` has to run after every
 * change of type or operator.
 */
import type { Actions } from "../actions.ts";
import { CellRange } from "../cells/CellRange.ts";
import type { Validation } from "../cells/Validations.ts";
import { comparable } from "../cells/validator.ts";
import type { ValidationOperator, ValidationType, Validator } from "../sheetRecord.ts";
import { t } from "../texts/locale.ts";
import { FormField, formRow, formSelect, Modal } from "./forms.ts";

const TYPES: ValidationType[] = ["list", "number", "date", "phone", "email"];
const OPERATORS: ValidationOperator[] = ["be", "nbe", "eq", "neq", "lt", "lte", "gt", "gte"];
/**
 * Takes one cell or two corners, with at most two capital letters and no leading zero in the row:
 * "B2" and "AA10:AB12" match, "b2", "A0" and "AAA1" do not.
 */
const RANGE = /^[A-Z]{1,2}[1-9]\d*(:[A-Z]{1,2}[1-9]\d*)?$/;

export class ModalValidation {
  readonly modal: Modal;
  readonly #type = formSelect(t("dataValidation.criteria"), TYPES, (type) =>
    t(`dataValidation.type.${type}`),
  );
  readonly #operator = formSelect(t("label.operator"), OPERATORS, (each) =>
    t(`dataValidation.operator.${each}`),
  );
  readonly #range = new FormField(t("dataValidation.range"), "B2 or B2:D9", {
    required: true,
    matches: (text) => RANGE.test(text),
  });
  readonly #list = new FormField(t("dataValidation.type.list"), "a,b,c", { required: true });
  readonly #single = this.#boundField(t("label.value"));
  readonly #minimum = this.#boundField(t("label.minimum"));
  readonly #maximum = this.#boundField(t("label.maximum"));

  constructor({ report }: Actions) {
    const mode = formSelect(t("dataValidation.mode"), ["cell"], (each) =>
      t(`dataValidation.modeType.${each}`),
    );
    const values = [this.#list, this.#single, this.#minimum, this.#maximum];
    for (const select of [this.#type, this.#operator])
      select.addEventListener("change", () => this.#showFields());
    this.modal = new Modal({
      title: t("contextmenu.validation"),
      rows: [
        formRow(t("dataValidation.range"), mode, this.#range.el),
        formRow(t("dataValidation.criteria"), this.#type, this.#operator, ...values.map(({ el }) => el)),
      ],
      fields: [this.#range, ...values],
      save: () => {
        // A text that cannot be parsed into a range reports nothing.
        const range = CellRange.parse(this.#range.value);
        if (range)
          report({ type: "validation", validation: { mode: "cell", range, validator: this.#validator } });
      },
      remove: () => report({ type: "validation", validation: undefined }),
    });
  }

  /** Without a validation the fields keep their last values. */
  open(validation: Validation | undefined): void {
    if (validation) {
      // A rule stored without an operator is shown as "be", the operator with two bounds.
      const { type, operator = "be", value } = validation.validator;
      this.#range.value = String(validation.range);
      this.#type.value = type;
      this.#operator.value = operator;
      // A single string fills both fields, since the type and operator decide which of them is
      // visible. Otherwise the value is a pair, and a missing bound becomes "".
      if (typeof value === "string" || type === "list") {
        this.#list.value = String(value);
        this.#single.value = String(value);
      } else {
        [this.#minimum.value = "", this.#maximum.value = ""] = value;
      }
    }
    // Setting a select's value from code fires no "change" event, so the fields must be updated
    // here.
    this.#showFields();
    this.modal.show();
  }

  get #validator(): Validator {
    // For a number with "be", minimum and maximum are visible and give ["10", "100"]. With "eq"
    // only the single field is, and gives "10". When none is visible, the list's text is the
    // value.
    const shown = [this.#single, this.#minimum, this.#maximum].filter(({ el }) => !el.hidden);
    const bounds = shown.map(({ value }) => value);
    return {
      type: this.#type.value as ValidationType,
      operator: this.#operator.value as ValidationOperator,
      required: false,
      value: bounds.length === 2 ? bounds : (bounds[0] ?? this.#list.value),
    };
  }

  #boundField(label: string): FormField {
    // The type is read at each check, not when the field is made, so the same field accepts dates
    // or numbers according to the present choice.
    const matches = (text: string) =>
      !Number.isNaN(comparable(this.#type.value === "date" ? "date" : "number", text));
    return new FormField(label, "", { required: true, matches });
  }

  /** Shows only the fields that the chosen type and operator need. A hidden field is not checked before saving. */
  #showFields(): void {
    const type = this.#type.value;
    const compares = type === "number" || type === "date";
    // These two operators take a minimum and a maximum; the others take one value.
    const between = ["be", "nbe"].includes(this.#operator.value);
    this.#operator.hidden = !compares;
    this.#list.el.hidden = type !== "list";
    this.#single.el.hidden = !compares || between;
    this.#minimum.el.hidden = !compares || !between;
    this.#maximum.el.hidden = !compares || !between;
    const [low, high] = type === "date" ? ["2018-11-12", "2019-11-12"] : ["10", "100"];
    this.#single.input.placeholder = low;
    this.#minimum.input.placeholder = low;
    this.#maximum.input.placeholder = high;
  }
}
