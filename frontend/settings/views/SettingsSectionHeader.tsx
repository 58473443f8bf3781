/*
 * Draws the heading of a settings page: the title, an optional description below it, and an
 * optional control such as a button at the right.
 */
import type { ReactNode } from "react";

interface SettingsSectionHeaderProps {
  title: string;
  description?: string;
  action?: ReactNode;
}

export function SettingsSectionHeader({ title, description, action }: SettingsSectionHeaderProps) {
  return (
    <header className="flex min-h-11 items-start gap-3">
      <div className="min-w-0 flex-1">
        <h2 className="font-semibold text-h1">{title}</h2>
        {description && <p className="mt-0.5 text-list text-muted">{description}</p>}
      </div>
      {action}
    </header>
  );
}
