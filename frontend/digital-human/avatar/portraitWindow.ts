/** Where the figure stands on the portrait stage, in its pixels: the screen leaves this circle open. */
export const portraitWindow = { cx: 540, cy: 430, r: 340 };
