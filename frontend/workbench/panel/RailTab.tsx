import type { ReactNode } from "react";
import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { StripTab } from "../../shell/ui/StripTab.tsx";
import { useHasUnsaved } from "../preview/unsavedWork.ts";
import { unsavedFilesOf } from "./shownFileOf.ts";

interface RailTabProps {
  title: string;
  icon: ReactNode;
  isActive: boolean;
  /** Absent for a subagent's run or a picture from the chat, which the host does not know as tabs. */
  tab?: WorkbenchTab;
  isUnloaded?: boolean;
  onActivate: () => void;
  onClose: () => void;
}

export function RailTab({ tab, ...props }: RailTabProps) {
  const { workbench } = useTexts(workbenchTexts);
  const isDirty = useHasUnsaved((paths) => (tab ? unsavedFilesOf(tab, paths) : []));
  const closeLabel = format(workbench.closeTab, { title: props.title });
  return <StripTab {...props} {...{ isDirty, closeLabel }} className="workbench-tab" />;
}
