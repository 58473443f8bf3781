import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "./IconButton.tsx";

interface PageHeaderProps {
  title: string;
  description?: string;
  /** A back button, for a page that was opened from another one. */
  back?: { label: string; onBack: () => void };
  /** Controls at the right end of the title's line. In a narrow window they move below the title. */
  children?: ReactNode;
}

/** The header of every main view, so that the title is always in the same place. */
export function PageHeader({ title, description, back, children }: PageHeaderProps) {
  return (
    // `z-1` puts the header above the gradient below the top bar, which is meant to fade out scrolling content only.
    <header className="relative z-1 shrink-0 px-5 pb-3">
      <div className="flex min-h-9 flex-wrap items-center justify-end gap-2">
        {back && (
          <IconButton label={back.label} className="-ml-2" onClick={back.onBack}>
            <ArrowLeft size={17} />
          </IconButton>
        )}
        <h1 title={title} className="min-w-33 flex-auto truncate pr-2 font-semibold text-h1">
          {title}
        </h1>
        {children}
      </div>
      {description && <p className="text-list text-muted max-lg:mt-2">{description}</p>}
    </header>
  );
}
