import { classNames } from "../classNames.ts";

/** A picture's address, or a shape without a colour of its own: that takes the text's. */
export type VendorIcon = string | { shape: string };

interface VendorMarkProps {
  icon: VendorIcon;
  /** Gives the size. */
  className?: string;
}

/** The mark of a model's or a provider's vendor, beside its name. */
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
