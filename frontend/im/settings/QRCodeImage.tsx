import { useMemo } from "react";
import { encode } from "uqr";
import { classNames } from "../../shell/classNames.ts";

interface QRCodeImageProps {
  payload: string;
  /** What the QR code is for, as screen readers say it. */
  alt: string;
  isDimmed?: boolean;
}

/** Fills its container, which must be white even in the dark theme: cameras need a dark code on a light ground. */
export function QRCodeImage({ payload, alt, isDimmed }: QRCodeImageProps) {
  const { size, path } = useMemo(() => {
    const { data, size } = encode(payload, { ecc: "M", border: 1 });
    const cells = data.flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : "")));
    return { size, path: cells.join("") };
  }, [payload]);
  return (
    <svg
      role="img"
      aria-label={alt}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      className={classNames("size-full", isDimmed && "opacity-25")}
    >
      <path d={path} fill="#000" />
    </svg>
  );
}
