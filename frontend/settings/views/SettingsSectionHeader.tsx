import type { ReactNode } from "react";

interface SettingsSectionHeaderProps {
  icon?: ReactNode;
  title: string;
  description?: string;
  action?: ReactNode;
}

export function SettingsSectionHeader({ icon, title, description, action }: SettingsSectionHeaderProps) {
  return (
    <header className="flex min-h-11 items-start gap-3">
      {icon && <span className="mt-1 text-muted">{icon}</span>}
      <div className="min-w-0 flex-1">
        <h2 className="font-semibold text-h1">{title}</h2>
        {description && <p className="mt-0.5 text-list text-muted">{description}</p>}
      </div>
      {action}
    </header>
  );
}
