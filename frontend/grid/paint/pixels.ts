export const dpr = (): number => globalThis.devicePixelRatio || 1;

/** CSS pixels as whole device pixels. The canvas and the elements above it both use this, so that their edges meet. */
export const toDevice = (value: number, ratio = dpr()): number => Math.floor(value * ratio + 1e-6);

/** Whole device pixels: a line of any other width is blurred. */
export const thinLineWidth = (ratio = dpr()): number => Math.max(1, Math.floor(ratio));
