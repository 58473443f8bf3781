/** The text of a tool's result that the chat shows. */
export function toolResultText(value: unknown): string {
  if (typeof value === "string") return value;
  const { content } = Object(value);
  if (Array.isArray(content)) {
    const texts = content.map((item) => String(Object(item).text ?? ""));
    return texts.filter(Boolean).join("\n");
  }
  return JSON.stringify(value) ?? String(value);
}
