import { Button, type ButtonProps } from "./Button.tsx";
import { Tooltip } from "./Tooltip.tsx";

interface IconButtonProps extends Omit<ButtonProps, "size" | "aria-label" | "asChild"> {
  /** What the button does: its tooltip and its name for assistive technology. */
  label: string;
  size?: "icon" | "icon-xs";
}

export function IconButton({ label, variant = "ghost", size = "icon", ...properties }: IconButtonProps) {
  return (
    <Tooltip label={label}>
      <Button aria-label={label} variant={variant} size={size} {...properties} />
    </Tooltip>
  );
}
