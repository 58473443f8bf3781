import type { ReactNode } from "react";
import { classNames } from "../../shell/classNames.ts";

export function SectionHead({
  title,
  description,
  aside,
}: {
  title: string;
  description?: string;
  aside?: ReactNode;
}) {
  return (
    <div className="flex items-start justify-between gap-3">
      <div className="min-w-0">
        <h3 className="font-semibold text-h3">{title}</h3>
        {description && <p className="text-list text-muted">{description}</p>}
      </div>
      {aside}
    </div>
  );
}

/** The words above one control. */
export function Labelled({
  label,
  className,
  children,
}: {
  label: string;
  className?: string;
  children: ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
    <label className={classNames("block min-w-0", className)}>
      <span className="mb-1 block font-medium text-list text-secondary">{label}</span>
      {children}
    </label>
  );
}
