import { positiveNumber } from "../../../shared/looseValues.ts";
/** A record from outside. Any member may be missing, or have another type than expected. */
export type Metadata = Record<string, unknown>;

/** The value of the first of these members that holds a positive number. */
export function metadataNumber(metadata: Metadata | undefined, keys: readonly string[]): number | undefined {
  for (const key of keys) {
    const number = positiveNumber(metadata?.[key]);
    if (number !== undefined) return number;
  }
  return undefined;
}

/** Whether the record says that the model takes such input, like "image". Undefined if it names no input. */
export function metadataHasModality(
  metadata: Metadata | undefined,
  patterns: readonly string[],
): boolean | undefined {
  if (!metadata) return undefined;
  const architecture = architectureOf(metadata);
  const values = [
    metadata.input_modalities,
    metadata.inputModalities,
    architecture.input_modalities,
    architecture.inputModalities,
    metadata.modalities,
    metadata.supported_modalities,
    metadata.capabilities,
  ];
  const words = values.flatMap((value) => {
    const isRecord = typeof value === "object" && value !== null && !Array.isArray(value);
    return isRecord ? Object.keys(value) : textsOf(value);
  });
  const text = words.join(" ").toLowerCase();
  return text ? patterns.some((pattern) => text.includes(pattern)) : undefined;
}

/** Whether the record says that the model can put out images. Undefined if it says nothing about output. */
export function metadataHasImageOutput(metadata: Metadata | undefined): boolean | undefined {
  if (!metadata) return undefined;
  const architecture = architectureOf(metadata);
  const values = [
    metadata.output_modalities,
    metadata.outputModalities,
    architecture.output_modalities,
    architecture.outputModalities,
  ].flatMap(textsOf);
  return values.length > 0 ? values.some((value) => /image/i.test(value)) : undefined;
}

function architectureOf({ architecture }: Metadata): Metadata {
  return typeof architecture === "object" && architecture !== null ? (architecture as Metadata) : {};
}

function textsOf(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(String);
  return typeof value === "string" ? [value] : [];
}
