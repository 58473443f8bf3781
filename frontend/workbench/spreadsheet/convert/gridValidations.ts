import { formatAddress } from "../../../../shared/workbook/address.ts";
import { type Area, parseArea } from "../../../../shared/workbook/references.ts";
import { childOf, childrenOf, isOn, type XmlElement } from "../../../../shared/workbook/xml.ts";
import type { ValidationOperator, ValidationRecord, Validator } from "../../../grid/sheetRecord.ts";

const OPERATORS: Record<string, ValidationOperator> = {
  between: "be",
  notBetween: "nbe",
  equal: "eq",
  notEqual: "neq",
  lessThan: "lt",
  lessThanOrEqual: "lte",
  greaterThan: "gt",
  greaterThanOrEqual: "gte",
};
/**
 * Parts by which the usual formulas for checking phone numbers and mail addresses are recognised. The grid has a check
 * of its own for each of the two.
 */
const PHONE = [/LEN\([^)]+\)=11/, /ISNUMBER/, /--LEFT\([^)]+\)>=1/];
const EMAIL = [/FIND\("@/, /FIND\("\./, /LEN\([^)]+\)>=5/];

/** Reads the texts of the cells from which a drop-down list takes its entries. */
export type ListReader = (formula: string) => string[];

/** A sheet's rules for what may be entered, as far as the grid knows their kind. Each applies to one cell or range. */
export function collapseStyledValidations(root: XmlElement, listOf: ListReader): ValidationRecord[] {
  return childrenOf(childOf(root, "dataValidations"), "dataValidation").flatMap((rule) => {
    const validator = excelValidationToSpreadsheet(rule, listOf);
    if (!validator) return [];
    const refs = collapse((rule.attributes.sqref ?? "").split(" "));
    return refs.map((ref): ValidationRecord => ({ refs: [ref], mode: "cell", ...validator }));
  });
}

/** Joins cells that were listed one by one into a single range, if they fill a rectangle. */
function collapse(refs: string[]): string[] {
  const areas = refs.map(parseArea).filter((area) => area !== undefined);
  const [first] = areas;
  if (!first || areas.length === 1) return refs;
  const all = areas.reduce((a, b) => ({
    top: Math.min(a.top, b.top),
    left: Math.min(a.left, b.left),
    bottom: Math.max(a.bottom, b.bottom),
    right: Math.max(a.right, b.right),
  }));
  const size = ({ top, left, bottom, right }: Area) => (bottom - top + 1) * (right - left + 1);
  if (areas.reduce((sum, area) => sum + size(area), 0) !== size(all)) return refs;
  return [`${formatAddress(all.left, all.top)}:${formatAddress(all.right, all.bottom)}`];
}

function excelValidationToSpreadsheet(rule: XmlElement, listOf: ListReader): Validator | undefined {
  const { type, operator: named = "between", allowBlank } = rule.attributes;
  const [first = "", second = ""] = ["formula1", "formula2"].map((name) => childOf(rule, name)?.text);
  const required = !isOn(allowBlank);
  if (type === "list") {
    const items = /^"(.*)"$/s.exec(first)?.[1]?.replaceAll('""', '"') ?? listOf(first).join(",");
    return items ? { type, required, value: items } : undefined;
  }
  if (type === "whole" || type === "decimal" || type === "date") {
    const operator = OPERATORS[named];
    const value = operator === "be" || operator === "nbe" ? [first, second] : first;
    return { type: type === "date" ? "date" : "number", required, operator, value };
  }
  const custom = type === "custom" ? detectCustomValidationType(first) : undefined;
  return custom && { type: custom, required, value: "" };
}

function detectCustomValidationType(formula: string): "phone" | "email" | undefined {
  const normalized = formula.replace(/\s/g, "").toUpperCase();
  if (PHONE.every((mark) => mark.test(normalized))) return "phone";
  return EMAIL.every((mark) => mark.test(normalized)) ? "email" : undefined;
}
