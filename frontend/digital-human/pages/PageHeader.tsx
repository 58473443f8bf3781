/*
 * Shows a back button beside a title and a description. Each of the two stays on one line and is
 * cut off with an ellipsis if too long, which `min-w-0` makes possible inside the flex row.
 */
import { ArrowLeft } from "lucide-react";
import { IconButton } from "../../shell/ui/IconButton.tsx";

interface PageHeaderProps {
  title: string;
  description: string;
  backLabel: string;
  onBack: () => void;
}

export function PageHeader({ title, description, backLabel, onBack }: PageHeaderProps) {
  return (
    <header className="flex shrink-0 items-start gap-2 px-5 pt-2 pb-4">
      <IconButton label={backLabel} className="-ml-1.5" onClick={onBack}>
        <ArrowLeft size={17} />
      </IconButton>
      <div className="min-w-0">
        <h1 className="truncate font-semibold text-h1">{title}</h1>
        <p className="truncate text-list text-muted">{description}</p>
      </div>
    </header>
  );
}
