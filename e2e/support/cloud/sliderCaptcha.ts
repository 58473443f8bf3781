/*
 * Serves a slider puzzle, both the scripts that run in the page and the server side that judges
 * them. The page fetches a puzzle, records the drag and posts its track; the server compares where
 * the track ends with the gap it remembers. A solved puzzle yields a token, which the function
 * returned by `serveCaptcha` accepts once. The open puzzles and unused tokens live in memory,
 * separately for each call of `serveCaptcha`.
 */
import { randomInt, randomUUID } from "node:crypto";
import { Reply, type StandIn } from "./StandIn.ts";

/**
 * In pixels to either side: a gap at 150 accepts a track that ends from 145 to 155.
 */
const TOLERANCE = 5;

/**
 * Text that runs in the browser, not in Node. Slider and piece get the same offset, so the last
 * entry of the track is where the piece stands. After a failure a fresh puzzle is loaded before
 * `onFailed` is called, since the server has dropped the old one.
 */
const core = `
class SliderPuzzle {
  constructor(settings) { this.settings = settings; }
  async init() {
    const { id, gap } = await (await fetch(this.settings.generateUrl)).json();
    const box = document.querySelector(this.settings.container);
    box.innerHTML = '<div class="picture"><i class="gap"></i><i class="piece"></i></div><div class="track"><b class="slider">→</b></div>';
    box.querySelector(".gap").style.left = gap + "px";
    const slider = box.querySelector(".slider");
    slider.onpointerdown = (down) => {
      const track = [];
      slider.setPointerCapture(down.pointerId);
      slider.onpointermove = ({ clientX }) => {
        track.push(Math.max(0, Math.min(260, clientX - down.clientX)));
        slider.style.left = box.querySelector(".piece").style.left = track.at(-1) + "px";
      };
      slider.onpointerup = async () => {
        slider.onpointermove = null;
        const request = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify({ id, track }) };
        const answer = await (await fetch(this.settings.checkUrl, request)).json();
        if (answer.success) return this.settings.onSolved(answer);
        await this.init();
        this.settings.onFailed();
      };
    };
  }
}`;

/**
 * The class is looked up only when this function is called, so the core script must have run by
 * then, though not before this one loads.
 */
const loader = "function createSliderCaptcha(settings) { return new SliderPuzzle(settings); }";

/**
 * The script depends on these sizes: a track of 300 less a slider of 40 leaves the 260 that it
 * clamps to. Gap and piece share their top and width, so the left offset alone decides the fit.
 */
const style = `
.picture, .track { position: relative; width: 300px; margin: 8px 0; border-radius: 6px; }
.picture { height: 140px; background: linear-gradient(120deg, #7fb2e5, #e5c07f); }
.track { height: 40px; background: #eef0f3; }
.gap, .piece, .slider { position: absolute; left: 0; width: 40px; height: 40px; border-radius: 6px; }
.gap { top: 50px; background: #0007; }
.piece { top: 50px; background: #fffd; }
.slider { background: #2f55c8; color: #fff; font: 20px/40px sans-serif; text-align: center; user-select: none; }`;

/** A puzzle whose piece must really be dragged into its gap. Answers the check that uses a solved one's token up. */
export function serveCaptcha(service: StandIn): (token: unknown) => boolean {
  const gaps = new Map<unknown, number>();
  const tokens = new Set<unknown>();
  const file = (path: string, type: string, content: string) =>
    service.route(
      "GET",
      path,
      {},
      () => new Reply(200, content, { "Content-Type": `${type}; charset=utf-8` }),
    );
  file("/captcha/core.js", "text/javascript", core);
  file("/captcha/loader.js", "text/javascript", loader);
  file("/captcha/style.css", "text/css", style);
  service.route("GET", "/api/captcha/generate", { anyOrigin: true }, () => {
    // The upper bound is excluded, so gaps run from 100 to 239. All lie within the slider's reach,
    // and far enough from 0 that a piece left at its start never fits.
    const puzzle = { id: randomUUID(), gap: randomInt(100, 240) };
    gaps.set(puzzle.id, puzzle.gap);
    // A cached answer would bring back a puzzle whose id may already be used up.
    return new Reply(200, JSON.stringify(puzzle), { "Cache-Control": "no-store" });
  });
  service.route("POST", "/api/captcha/check", { anyOrigin: true, json: ["id", "track"] }, ({ body }) => {
    // An empty or missing track becomes NaN, as does the gap of an unknown id. A comparison with
    // NaN is false, so both count as unsolved without a check of their own.
    const end = Number(body.track?.at(-1));
    const isSolved = Math.abs(end - Number(gaps.get(body.id))) <= TOLERANCE;
    // Dropped whatever the outcome, so each puzzle allows one attempt.
    gaps.delete(body.id);
    if (!isSolved) return { success: false };
    const id = randomUUID();
    tokens.add(id);
    return { success: true, data: { id } };
  });
  // `delete` is true only if the token was still there, so one step both checks it and uses it up.
  return (token) => tokens.delete(token);
}
