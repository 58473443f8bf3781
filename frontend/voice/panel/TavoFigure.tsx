import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import figure from "../figure.svg?raw";

/** Inline, since only then its mouth can move. */
export function TavoFigure({ isSpeaking, className }: { isSpeaking: boolean; className?: string }) {
  const { characterAlt } = useTexts(compactPanelTexts).home;
  return (
    <div
      role="img"
      aria-label={characterAlt}
      className={classNames(isSpeaking && "is-speaking", className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own drawing
      dangerouslySetInnerHTML={{ __html: figure }}
    />
  );
}
