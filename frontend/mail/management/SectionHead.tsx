import type { ReactNode } from "react";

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
