// Draws the digital human's moving pictures from its one drawing: node scripts/drawFigure.mjs, after a change of it.
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";

const root = join(import.meta.dirname, "..");
const drawing = readFileSync(join(root, "frontend/digital-human/kit/figure.svg"), "utf8");
const folder = join(root, "frontend/public/digital-human");
const HEIGHT = 720;

/**
 * Adds the rules at the end of the drawing's own style sheet, where they win over earlier rules of
 * equal weight. A drawing without `</style>` would come back unchanged.
 */
const styled = (style) => drawing.replace("</style>", `${style}</style>`);
const withMouth = (shape) =>
  styled(`.marlun-smile { visibility: hidden } .marlun-mouth.marlun-${shape} { visibility: visible }`);
const withClosedEyes = styled(".marlun-eyes { visibility: hidden } .marlun-lids { visibility: visible }");
/**
 * Turns the forearm around the point (322, 438) of the drawing. Negative degrees turn it
 * counterclockwise, positive ones clockwise.
 */
const withArm = (degrees) =>
  drawing.replace('class="marlun-forearm"', `transform="rotate(${degrees} 322 438)"`);

/** By the picture's name, its frames: a drawing, and how many milliseconds it stands. */
const pictures = {
  idle_full: [
    [drawing, 3600],
    [withClosedEyes, 140],
  ],
  broadcast_full: ["narrow", "wide", "round", "narrow", "smile", "wide", "narrow", "round"].map((shape) => [
    withMouth(shape),
    130,
  ]),
  wave_full: [-8, -2, 4, 9, 4, -2].map((degrees) => [withArm(degrees), 90]),
};

mkdirSync(folder, { recursive: true });
for (const [name, frames] of Object.entries(pictures)) {
  const images = await Promise.all(
    frames.map(([frame]) =>
      sharp(Buffer.from(frame), { density: 200 }).resize({ height: HEIGHT }).png().toBuffer(),
    ),
  );
  // Makes a new sharp pipeline for each of the two formats, from the same rendered frames.
  const moving = () => sharp(images, { join: { animated: true } });
  // Has the order of `images`, one delay for each frame. For `idle_full` it is [3600, 140], a
  // blink every 3.74 seconds, and `loop: 0` repeats it without end.
  const delay = frames.map(([, milliseconds]) => milliseconds);
  await moving()
    .webp({ delay, loop: 0, quality: 88 })
    .toFile(join(folder, `${name}.webp`));
  await moving()
    .gif({ delay, loop: 0 })
    .toFile(join(folder, `${name}.gif`));
}
