import { parse, type ScalarTag, type Tags } from "yaml";

/**
 * Reads YAML, but keeps a number as text if it would be written back in another form, such as "00471", "12.50" or the
 * version "1.10".
 */
export function readYaml(text: string): unknown {
  return parse(text, { schema: "core", logLevel: "error", customTags: (tags) => tags.map(exactly) });
}

function exactly(tag: Tags[number]): Tags[number] {
  if (typeof tag === "string" || !/:(int|float)$/.test(tag.tag)) return tag;
  const { resolve, ...rest } = tag as ScalarTag;
  return {
    ...rest,
    resolve(...given: Parameters<typeof resolve>) {
      const [written] = given;
      const number = resolve(...given);
      return String(number) === written ? number : written;
    },
  };
}
