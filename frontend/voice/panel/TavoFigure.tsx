/*
 * Puts an SVG drawing inline and lets two hooks choose its face. Each hook returns a name that
 * lands in data-eyes or data-mouth on the wrapper, and the drawing's markup itself stays the same.
 */
import { useEffect, useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import figure from "../figure.svg?raw";

const BLINK_EVERY_MS = 5000;
const BLINK_MS = 140;
const MOUTH_MS = 160;
const MOUTHS = ["open", "round", "wide", "open", "smile"];

/** Breathes, blinks and moves its lips while it speaks. */
export function TavoFigure({ isSpeaking, className }: { isSpeaking: boolean; className?: string }) {
  const { characterAlt } = useTexts(compactPanelTexts).home;
  const eyes = useBlinking();
  const mouth = useMouth(isSpeaking);
  return (
    <div
      role="img"
      aria-label={characterAlt}
      data-eyes={eyes}
      data-mouth={mouth}
      className={classNames("voice-figure", className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own drawing, inline so that its face can change
      dangerouslySetInnerHTML={markup}
    />
  );
}

/**
 * One object for all renders, so that a new face never gives React new markup to apply.
 */
const markup = { __html: figure };

function useBlinking(): "open" | "closed" {
  const [eyes, setEyes] = useState<"open" | "closed">("open");
  useEffect(() => {
    const next = eyes === "open" ? "closed" : "open";
    // Asked before each blink. Only the closing is skipped, so eyes that are already closed still
    // open again.
    if (next === "closed" && matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    // Each change of the eyes runs the effect again with the other delay: 5000 ms open, then 140
    // ms closed.
    const timer = setTimeout(() => setEyes(next), next === "closed" ? BLINK_EVERY_MS : BLINK_MS);
    return () => clearTimeout(timer);
  }, [eyes]);
  return eyes;
}

function useMouth(isSpeaking: boolean): string {
  const [shape, setShape] = useState(0);
  useEffect(() => {
    if (!isSpeaking) return;
    const timer = setInterval(() => setShape((last) => (last + 1) % MOUTHS.length), MOUTH_MS);
    return () => clearInterval(timer);
  }, [isSpeaking]);
  // The index is kept during silence, so the next speech goes on from the shape where the last one
  // ended.
  return isSpeaking ? (MOUTHS[shape] ?? "open") : "smile";
}
