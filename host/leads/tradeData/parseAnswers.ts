export function parseJsonOrText(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}

/** Parses each line as JSON, and leaves out the lines that are not. */
export function parseJsonLines(lines: string[]): unknown[] {
  return lines.flatMap((line) => {
    try {
      return [JSON.parse(line)];
    } catch {
      return [];
    }
  });
}

/** Reads an answer in plain JSON, JSON lines or server-sent events. Several values are returned as a list. */
export function parseStreamedJson(body: string): unknown {
  // Try the text as a whole first: a single line of indented JSON can be valid by itself, such as the last text in a
  // list.
  const whole = parseJsonOrText(body);
  if (whole !== body) return whole;
  // Skips lines that are no JSON: comments, other fields of an event, and the closing "[DONE]".
  const values = parseJsonLines(body.split("\n").map((line) => line.trim().replace(/^data:/i, "")));
  if (values.length === 0) return body;
  return values.length === 1 ? values[0] : values;
}
