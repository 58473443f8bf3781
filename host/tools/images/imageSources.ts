import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf, recordsIn, textOf } from "../../../shared/looseValues.ts";
import type { Json } from "./ImageHttp.ts";
import type { ImageSource } from "./ImageRequest.ts";

const BASE64_MEMBERS = ["result", "b64_json", "base64", "image_base64", "image_b64", "data"];

/** Finds all pictures in an answer, each once. Services that only imitate the API put them in many places. */
export function extractImageSources(answer: Json): ImageSource[] {
  const isPicture = ({ type }: Json) => /image/i.test(textOf(type));
  const picturesIn = ({ content }: Json) => recordsIn(content).filter(isPicture);
  const messages = recordsIn(answer.choices).map(({ message }) => recordOf(message));
  const records = [
    ...recordsIn(answer.output).flatMap((item) => [...[item].filter(isPicture), ...picturesIn(item)]),
    ...recordsIn(answer.data),
    ...recordsIn(answer.images),
    ...messages.flatMap((message) => [...recordsIn(message.images), ...picturesIn(message)]),
  ];
  const sources = records.flatMap(scanRecord);
  return [...new Map(sources.map((source) => ["url" in source ? source.url : source.data, source])).values()];
}

function scanRecord(record: Json): ImageSource[] {
  const nested = [...[record.image, record.result].filter(isRecord), ...recordsIn(record.data)];
  return [
    ...BASE64_MEMBERS.flatMap((name) => addressed(record[name]) ?? rawBase64(record[name]) ?? []),
    ...[record.url, imageUrlOf(record)].flatMap((value) => addressed(value) ?? []),
    ...nested.flatMap(scanRecord),
  ];
}

/** The pictures in a list from a vendor's own API. */
export function extractSources(list: unknown): ImageSource[] {
  return recordsIn(list).flatMap((record) => {
    const inline = rawBase64(record.b64_json ?? record.base64 ?? record.image_base64);
    const linked = addressed(imageUrlOf(record) ?? record.image ?? record.url);
    return [inline, linked].filter((source) => source !== undefined);
  });
}

export function rawBase64(value: unknown): ImageSource | undefined {
  const data = textOf(value).trim();
  return data ? { data } : undefined;
}

/** The picture that a text refers to, if it is a data URL or a link. */
function addressed(value: unknown): ImageSource | undefined {
  const text = textOf(value).trim();
  const head = /^data:image\/[^;,]+;base64,/i.exec(text)?.[0];
  if (head) return { data: text.slice(head.length) };
  return /^https?:\/\//i.test(text) ? { url: text } : undefined;
}

function imageUrlOf({ image_url: value }: Json): unknown {
  return typeof value === "string" ? value : recordOf(value).url;
}
