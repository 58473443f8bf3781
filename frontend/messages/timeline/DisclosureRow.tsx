import { ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { classNames } from "../../shell/classNames.ts";

interface DisclosureRowProps {
  icon: ReactNode;
  children: ReactNode;
  /** Drawn below the row while it is open. A row without details cannot be opened. */
  details?: () => ReactNode;
  failed?: boolean;
}

/** A row of a turn's timeline. A click on it shows the details. */
export function DisclosureRow({ icon, children, details, failed }: DisclosureRowProps) {
  const [isOpen, setIsOpen] = useState(false);
  const className = classNames("timeline-row", failed && "text-warning");
  const line = (
    <>
      {icon}
      <span className="truncate">{children}</span>
    </>
  );
  if (!details) return <div className={className}>{line}</div>;
  return (
    <div>
      <button type="button" className={className} aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        {line}
        <ChevronRight size={14} className={classNames("timeline-chevron", isOpen && "rotate-90")} />
      </button>
      {isOpen && <div className="timeline-details">{details()}</div>}
    </div>
  );
}
