import { classNames } from "../classNames.ts";

/** The address of a coloured picture, or that of a shape, which is drawn in the text's colour. */
export type VendorIcon = string | { shape: string };

interface VendorMarkProps {
  icon: VendorIcon;
  /** Has to set the size. */
  className?: string;
}

/** The logo of a model's vendor or of a provider, shown beside the name. */
export function VendorMark({ icon, className }: VendorMarkProps) {
  if (typeof icon === "string") {
    return (
      <img
        src={icon}
        alt=""
        aria-hidden
        draggable={false}
        className={classNames("object-contain", className)}
      />
    );
  }
  return (
    <span
      aria-hidden
      className={classNames("bg-primary", className)}
      style={{ mask: `url("${icon.shape}") center / contain no-repeat` }}
    />
  );
}
