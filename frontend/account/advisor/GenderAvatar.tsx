/*
 * Draws a round avatar as inline SVG, in one of three variants chosen by gender, with `label` as
 * its accessible name.
 */
import { classNames } from "../../shell/classNames.ts";
import type { Gender } from "./advisorName.ts";

/**
 * The text colour set here also paints head and shoulders, which are filled with `currentColor`.
 * The `Record` type makes the compiler demand an entry for each gender.
 */
const discs: Record<Gender, string> = {
  male: "bg-[#5458c9] text-[#fff]",
  female: "bg-linear-to-br from-[#f7a8c4] to-[#e2628f] text-[#fff]",
  unknown: "border border-border bg-sunken text-faint",
};

export function GenderAvatar({ gender, label }: { gender: Gender; label: string }) {
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox="0 0 56 56"
      fill="currentColor"
      className={classNames("size-14 shrink-0 rounded-full", discs[gender])}
    >
      {gender === "female" && <path fill="#7a2f4d" d="M16 24a12 12 0 0 1 24 0l1.5 17h-27z" />}
      <circle cx="28" cy="24" r="8.5" />
      {gender === "male" && (
        <path fill="#272a6b" d="M19 23c-1.5-13 19.5-13 18 0-1-3-2-4-4-5-4 1.5-8 1.5-11 1-1.5 1-2.5 2-3 4z" />
      )}
      <path d="M10 56c0-13 7-20 18-20s18 7 18 20z" />
    </svg>
  );
}
