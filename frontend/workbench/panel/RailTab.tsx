import type { ReactNode } from "react";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { StripTab } from "../../shell/ui/StripTab.tsx";
import { useHasUnsavedWork } from "../preview/unsavedWork.ts";

interface RailTabProps {
  title: string;
  icon: ReactNode;
  isActive: boolean;
  /** Of a tab that shows one. */
  filePath?: string;
  isUnloaded?: boolean;
  onActivate: () => void;
  onClose: () => void;
}

export function RailTab({ filePath = "", ...tab }: RailTabProps) {
  const { workbench } = useTexts(workbenchTexts);
  const isDirty = useHasUnsavedWork(filePath);
  const closeLabel = format(workbench.closeTab, { title: tab.title });
  return <StripTab {...tab} {...{ isDirty, closeLabel }} className="workbench-tab" />;
}
