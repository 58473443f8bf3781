import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "./IconButton.tsx";

interface PageHeaderProps {
  title: string;
  description?: string;
  /** For a page that was opened from another one. */
  back?: { label: string; onBack: () => void };
  /** What stands at the right end of the title's line, or below the title where the window is narrow. */
  children?: ReactNode;
}

/** The head of every screen beside the sidebar: whichever is open, its title stands at the same place. */
export function PageHeader({ title, description, back, children }: PageHeaderProps) {
  return (
    // Above the fade below the top bar, which is for what scrolls.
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
