import { useState } from "react";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { itemEditorTexts } from "../../shell/i18n/texts/itemEditors.ts";

const ITEM_NAME_RE = /^[a-z\d](?:[a-z\d-]*[a-z\d])?$/;

/** The values of an editor's fields, together with those that it was opened with. */
export function useItemForm<Form extends { name: string }>(create: () => Form) {
  const [initial] = useState(create);
  const [form, setForm] = useState(initial);
  const field = <Key extends keyof Form>(key: Key) => ({
    value: form[key],
    onChange: (value: Form[Key]) => setForm((before) => ({ ...before, [key]: value })),
  });
  const isChanged = (key: keyof Form) => form[key] !== initial[key];
  return {
    form,
    field,
    isChanged,
    /** Puts the user's changes onto `latest`, the item as it is stored now. */
    editsOver: (latest: Form): Form => ({
      ...latest,
      ...Object.fromEntries(Object.entries(form).filter(([key]) => isChanged(key as keyof Form))),
    }),
    hasEdits: (Object.keys(form) as (keyof Form)[]).some(isChanged),
    setName: (typed: string) =>
      setForm((before) => ({
        ...before,
        name: typed === initial.name ? typed : typed.replace(/\s+/g, "-").toLowerCase(),
      })),
  };
}

/** What is wrong with a new name. An existing item may keep the name that it has, even if it breaks the rule. */
export function nameProblem(name: string, existingName: string | undefined, items: { name: string }[]) {
  if (name === "" || name === existingName) return undefined;
  const texts = getTexts(itemEditorTexts);
  if (!ITEM_NAME_RE.test(name)) return texts.nameRule;
  return items.some((item) => item.name === name) ? format(texts.nameTaken, { name }) : undefined;
}

export function parseLines(text: string, separator = /\n/): string[] {
  return [...new Set(text.split(separator).map((piece) => piece.trim()))].filter(Boolean);
}

/** Splits a list of names at its commas and line breaks. */
export function parsePackageList(text: string): string[] {
  return parseLines(text, /[\n,，]/);
}
