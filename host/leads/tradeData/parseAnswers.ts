export function parseJsonOrText(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}

/** The values of those lines that are JSON. */
export function parseJsonLines(lines: string[]): unknown[] {
  return lines.flatMap((line) => {
    try {
      return [JSON.parse(line)];
    } catch {
      return [];
    }
  });
}

/** Takes plain JSON, JSON lines and server-sent events alike. Several values give a list. */
export function parseStreamedJson(body: string): unknown {
  // First, because single lines of indented JSON can be JSON too, such as the last text of a list.
  const whole = parseJsonOrText(body);
  if (whole !== body) return whole;
  // Comments, the other fields of an event and the closing "[DONE]" are no JSON.
  const values = parseJsonLines(body.split("\n").map((line) => line.trim().replace(/^data:/i, "")));
  if (values.length === 0) return body;
  return values.length === 1 ? values[0] : values;
}
