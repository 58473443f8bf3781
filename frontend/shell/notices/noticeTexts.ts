import { format, getI18n } from "../i18n/language.ts";
import { type Notice, payloadText } from "./Notice.ts";

/** The notice's title: the text for its type, or the type's technical name if there is none. */
export function summarize({ type }: Notice): string {
  const labels: Record<string, string | undefined> = getI18n().runtime.notices;
  return labels[type.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())] ?? type;
}

/** The second line of a notice; empty if it has nothing to say beyond its title. */
export function getBody(notice: Notice): string {
  const { type, payload } = notice;
  const texts = getI18n().runtime.noticeBodies;
  if (type === "update_available" && typeof payload.version === "string") {
    return format(texts.update, { version: payload.version });
  }
  if (type === "task_complete") {
    const title = payload.conversationTitle ?? payload.title;
    return typeof title === "string" && title ? format(texts.task, { title }) : "";
  }
  const name = ["title", "conversationTitle", "name"].map((key) => payloadText(notice, key)).find(Boolean);
  return name ? format(texts.other, { name }) : "";
}
