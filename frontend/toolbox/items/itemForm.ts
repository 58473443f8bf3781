import { useState } from "react";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { itemEditorTexts } from "../../shell/i18n/texts/itemEditors.ts";

const ITEM_NAME_RE = /^[a-z\d](?:[a-z\d-]*[a-z\d])?$/;

/** The values of an editor, with what they were when it opened. */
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
    /** What the user has changed, over the values as they are by now. */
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

/** An item keeps whatever name it has; the rule is for new ones. */
export function nameProblem(name: string, existingName: string | undefined, items: { name: string }[]) {
  if (name === "" || name === existingName) return undefined;
  const texts = getTexts(itemEditorTexts);
  if (!ITEM_NAME_RE.test(name)) return texts.nameRule;
  return items.some((item) => item.name === name) ? format(texts.nameTaken, { name }) : undefined;
}

export function parseLines(text: string, separator = /\n/): string[] {
  return [...new Set(text.split(separator).map((piece) => piece.trim()))].filter(Boolean);
}

/** Names, parted by commas or line breaks. */
export function parsePackageList(text: string): string[] {
  return parseLines(text, /[\n,，]/);
}
