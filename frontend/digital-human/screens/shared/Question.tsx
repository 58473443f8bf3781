/*
 * Draws a request with its line breaks kept; `data-role="user"` is also what `TaskDetails`
 * searches for to find the latest request.
 */
import { useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";

export function Question({ text }: { text: string }) {
  const { chat: texts } = useTexts(marlunTexts);
  return (
    <article data-role="user">
      <p className="mb-2 text-[24px] text-accent">{texts.roleUser}</p>
      <p className="wrap-anywhere whitespace-pre-wrap font-semibold text-[32px] leading-snug">{text}</p>
    </article>
  );
}
