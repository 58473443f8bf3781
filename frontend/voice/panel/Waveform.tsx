import { useEffect, useRef } from "react";
import type { HandsFreeVoice, HandsFreeVoiceState } from "../listening/HandsFreeVoice.ts";

const WAVE_BARS = Array.from({ length: 64 }, (_, index) =>
  Math.round(6 + Math.abs(22 * Math.sin(1.7 * index) + 10 * Math.sin(0.53 * index))),
);
const HIGHEST = Math.max(...WAVE_BARS);
const BAR_WIDTH = 4;
const PITCH = 8;
const WIDTH = WAVE_BARS.length * PITCH - (PITCH - BAR_WIDTH);
const HEIGHT = 64;
const RESTING_HEIGHT = 4;
/** How far the drawn level moves towards the heard one with each frame. */
const EASE = 0.3;

const heardLevel = ({ level, paused, phase }: HandsFreeVoiceState) =>
  !paused && (phase === "idle" || phase === "capturing") ? level : 0;

/** Moves with what the microphone hears, and rests while nobody listens. It is painted only while it moves. */
export function Waveform({ hands }: { hands: HandsFreeVoice }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const context = canvas.current?.getContext("2d");
    if (!context) return;
    let drawn = 0;
    let frame: number | undefined;
    const draw = () => {
      const target = heardLevel(hands.store.getState());
      drawn += (target - drawn) * EASE;
      paint(context, drawn);
      frame = Math.abs(target - drawn) > 0.01 ? requestAnimationFrame(draw) : undefined;
    };
    draw();
    const stop = hands.store.subscribe(() => {
      frame ??= requestAnimationFrame(draw);
    });
    return () => {
      stop();
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [hands]);
  return (
    <canvas
      ref={canvas}
      aria-hidden
      width={WIDTH * 2}
      height={HEIGHT * 2}
      style={{ width: WIDTH, height: HEIGHT }}
      className="text-accent"
    />
  );
}

function paint(context: CanvasRenderingContext2D, level: number): void {
  const { canvas } = context;
  context.setTransform(2, 0, 0, 2, 0, 0);
  context.clearRect(0, 0, WIDTH, HEIGHT);
  context.fillStyle = getComputedStyle(canvas).color;
  context.globalAlpha = 0.4 + 0.6 * Math.min(1, level * 4);
  context.beginPath();
  for (const [index, full] of WAVE_BARS.entries()) {
    const height = RESTING_HEIGHT + (full / HIGHEST) * (HEIGHT - RESTING_HEIGHT) * level;
    context.roundRect(index * PITCH, (HEIGHT - height) / 2, BAR_WIDTH, height, BAR_WIDTH / 2);
  }
  context.fill();
}
