/** Signs to tick, by their places in the fonts that have them instead of letters. */
const TICKS: Record<string, Record<string, string>> = {
  Wingdings: { "6F": "☐", 71: "☐", 72: "☐", A8: "☐", FB: "✗", FC: "✓", FD: "☒", FE: "☑" },
  "Wingdings 2": { "4F": "✗", 50: "✓", 51: "☒", 52: "☑", 53: "☒", 54: "☒", A3: "☐" },
};

/** In Word's XML, a form's box ("w:checkBox") and a sign of another font ("w:sym") are no texts. What they look like. */
export function textOfBox(xml: string): string {
  const [, font = "", place = ""] = /^<w:sym w:font="([^"]*)" w:char="..(..)"/.exec(xml) ?? [];
  if (xml.startsWith("<w:sym")) return TICKS[font]?.[place.toUpperCase()] ?? "";
  // Unless somebody has ticked it, or taken the tick away, it is as it was made.
  const state = /<w:checked\b[^>]*>/.exec(xml) ?? /<w:default\b[^>]*>/.exec(xml);
  return state && !/"(0|false|off)"/.test(state[0]) ? "☒" : "☐";
}
