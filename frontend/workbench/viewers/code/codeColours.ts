import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { tags } from "@lezer/highlight";

interface Palette {
  comment: string;
  keyword: string;
  name: string;
  value: string;
  string: string;
  call: string;
  operator: string;
}

// The same colours as those of code in the chat.
const oneLight: Palette = {
  comment: "#a0a1a7",
  keyword: "#a626a4",
  name: "#e45649",
  value: "#b76b01",
  string: "#50a14f",
  call: "#4078f2",
  operator: "#4078f2",
};
const nightOwl: Palette = {
  comment: "#637777",
  keyword: "#c792ea",
  name: "#7fdbca",
  value: "#f78c6c",
  string: "#addb67",
  call: "#82aaff",
  operator: "#7fdbca",
};

function coloursOf(palette: Palette): Extension {
  return syntaxHighlighting(
    HighlightStyle.define([
      { tag: tags.comment, color: palette.comment, fontStyle: "italic" },
      { tag: [tags.keyword, tags.modifier, tags.definitionKeyword], color: palette.keyword },
      { tag: [tags.propertyName, tags.tagName, tags.heading, tags.labelName], color: palette.name },
      {
        tag: [
          tags.number,
          tags.bool,
          tags.null,
          tags.atom,
          tags.typeName,
          tags.className,
          tags.attributeName,
        ],
        color: palette.value,
      },
      { tag: [tags.string, tags.regexp, tags.monospace, tags.attributeValue], color: palette.string },
      { tag: [tags.function(tags.variableName), tags.link, tags.url], color: palette.call },
      { tag: tags.operator, color: palette.operator },
      { tag: tags.heading, fontWeight: "600" },
      { tag: tags.strong, fontWeight: "600" },
      { tag: tags.emphasis, fontStyle: "italic" },
      { tag: tags.strikethrough, textDecoration: "line-through" },
    ]),
  );
}

export const lightColours = coloursOf(oneLight);
export const darkColours = coloursOf(nightOwl);
