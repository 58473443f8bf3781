/*
 * Paints a row of rounded bars on a canvas and scales them with the microphone's level. The bars'
 * pattern is fixed at load, and only the eased level changes between frames. A change in the store
 * starts the frame loop, which stops once the drawn level is near its target; React does not
 * render for these frames.
 */
import { useEffect, useRef } from "react";
import type { HandsFreeVoice, HandsFreeVoiceState } from "../listening/HandsFreeVoice.ts";

const barHeights = (count: number, height: (index: number) => number) =>
  Array.from({ length: count }, (_, index) => Math.round(height(index)));

/**
 * Two sine waves of different pace make the row look uneven, yet it is the same each time. Bar 0
 * is 6, bar 1 is 33.
 */
const WAVE_BARS = barHeights(
  64,
  (index) => 6 + Math.abs(22 * Math.sin(1.7 * index) + 10 * Math.sin(0.53 * index)),
);
/** The smaller wave, for the time when the panel shows a conversation. */
const MINI_WAVE = barHeights(
  28,
  (index) => 4 + Math.abs(14 * Math.sin(1.9 * index) + 6 * Math.sin(0.7 * index)),
);
const BAR_WIDTH = 4;
const PITCH = 8;
const RESTING_HEIGHT = 4;
/** With each frame, the drawn level moves by this share of its distance to the microphone's level. */
const EASE = 0.3;

const heardLevel = ({ level, paused, phase }: HandsFreeVoiceState) =>
  !paused && (phase === "idle" || phase === "capturing") ? level : 0;

/** Moves with what the microphone hears, and rests while nobody listens. It is painted only while it moves. */
export function Waveform({ hands, isSmall }: { hands: HandsFreeVoice; isSmall: boolean }) {
  const bars = isSmall ? MINI_WAVE : WAVE_BARS;
  const width = bars.length * PITCH;
  // The bars hold half heights, which paint doubles.
  const height = Math.max(...bars) * 2;
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const context = canvas.current?.getContext("2d");
    if (!context) return;
    let drawn = 0;
    let frame: number | undefined;
    const draw = () => {
      const target = heardLevel(hands.store.getState());
      // With a target of 0.5 the level goes from 0 to 0.15, then to 0.255.
      drawn += (target - drawn) * EASE;
      paint(context, bars, drawn);
      frame = Math.abs(target - drawn) > 0.01 ? requestAnimationFrame(draw) : undefined;
    };
    draw();
    const stop = hands.store.subscribe(() => {
      // Does nothing while a frame is already requested, so many changes share one loop.
      frame ??= requestAnimationFrame(draw);
    });
    return () => {
      stop();
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [hands, bars]);
  return (
    <canvas
      ref={canvas}
      aria-hidden
      width={width * 2}
      height={height * 2}
      style={{ width, height }}
      className="text-accent"
    />
  );
}

function paint(context: CanvasRenderingContext2D, bars: readonly number[], level: number): void {
  const { canvas } = context;
  const height = canvas.height / 2;
  // The canvas has two pixels per CSS pixel; setTransform replaces the earlier scale instead of
  // multiplying it.
  context.setTransform(2, 0, 0, 2, 0, 0);
  context.clearRect(0, 0, canvas.width, height);
  context.fillStyle = getComputedStyle(canvas).color;
  // Opacity grows from 0.4 in silence to 1 at a level of 0.25.
  context.globalAlpha = 0.4 + 0.6 * Math.min(1, level * 4);
  context.beginPath();
  for (const [index, full] of bars.entries()) {
    // Level 0 gives the resting height. For a bar of 33, level 0.5 gives 4 + 62 * 0.5 = 35.
    const bar = RESTING_HEIGHT + (full * 2 - RESTING_HEIGHT) * level;
    context.roundRect(index * PITCH + BAR_WIDTH / 2, (height - bar) / 2, BAR_WIDTH, bar, BAR_WIDTH / 2);
  }
  context.fill();
}
