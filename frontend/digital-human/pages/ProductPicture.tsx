/*
 * Draws a product's screen in miniature from `layouts`, without loading its real view. An inner
 * box takes the proportions of the product's stage, and the avatar and panels are placed in it by
 * percentages, so the picture fits any size that `className` gives it.
 */
import { classNames } from "../../shell/classNames.ts";
import figure from "../kit/figure.svg";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";

/** Where the avatar and the panels are in the picture. For a panel: left, top, width and height in per cent. */
const layouts: Record<
  DigitalHumanProduct["id"],
  { figure: string; panels: [number, number, number, number][] }
> = {
  velmo: { figure: "left-1/2 -translate-x-1/2 h-[88%]", panels: [[72, 14, 22, 60]] },
  warroom: {
    figure: "right-[6%] h-[84%]",
    panels: [[4, 8, 52, 84]],
  },
  warroomPortrait: {
    figure: "left-1/2 -translate-x-1/2 top-[6%] h-[34%]",
    panels: [
      [10, 45, 80, 8],
      [10, 57, 80, 34],
    ],
  },
  knowledgeBase: { figure: "left-[8%] h-[84%]", panels: [[48, 12, 46, 74]] },
};

/** A small picture of how the product arranges the big screen. */
export function ProductPicture({ product, className }: { product: DigitalHumanProduct; className?: string }) {
  // Just the ratio matters here, not the pixels. A stage that is higher than wide gets a lighter
  // background, which sets it off from the space left at its sides.
  const { width, height } = product.canvasAspectRatio;
  // Classes without "top-" make the avatar stand on the bottom edge; only "warroomPortrait" has
  // its own top. Its panel `[10, 45, 80, 8]` reaches from 10 to 90 per cent across and from 45 to
  // 53 down, clear of the next at 57. Left and top form the React key, so two panels of a product
  // must not share both.
  const { figure: place, panels } = layouts[product.id];
  return (
    <div
      aria-hidden
      className={classNames("grid place-items-center overflow-hidden bg-[#1a1a2e]", className)}
      style={{ backgroundImage: "radial-gradient(circle at 50% 60%, rgb(47 85 200 / 45%), transparent 65%)" }}
    >
      <div
        className={classNames("relative h-full overflow-hidden", height > width && "bg-[#ffffff0f]")}
        style={{ aspectRatio: `${width} / ${height}` }}
      >
        <img
          src={figure}
          alt=""
          className={classNames("absolute max-w-none", !place.includes("top-") && "bottom-0", place)}
        />
        {panels.map(([left, top, panelWidth, panelHeight]) => (
          <span
            key={`${left} ${top}`}
            className="absolute rounded-[4px] border border-[#ffffff40] bg-[#ffffff1f]"
            style={{ left: `${left}%`, top: `${top}%`, width: `${panelWidth}%`, height: `${panelHeight}%` }}
          />
        ))}
      </div>
    </div>
  );
}
