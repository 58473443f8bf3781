import { BookOpen, Folder, Mail } from "lucide-react";
import type { Citation } from "../../../shared/citations.ts";

const ICONS = { mail: Mail, page: BookOpen, folder: Folder };

/** The mails and knowledge pages that a message is about. */
export function CitationChips({ citations }: { citations: readonly Citation[] }) {
  if (citations.length === 0) return null;
  return (
    <div className="mb-1 flex flex-wrap gap-1">
      {citations.map(({ kind, title }, place) => {
        const Icon = ICONS[kind];
        return (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: two mails may have one subject, and the list never changes
            key={place}
            className="inline-flex min-w-0 max-w-full items-center gap-1 rounded-badge bg-accent/12 px-1.5 text-accent text-note"
          >
            <Icon size={12} className="shrink-0" />
            <span className="truncate" title={title}>
              {title}
            </span>
          </span>
        );
      })}
    </div>
  );
}
