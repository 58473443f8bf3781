import { FeatureView } from "../shell/features/FeatureView.tsx";
import { closeChatDialog as onClose, useChatDialog } from "./chatDialogs.ts";

const createProject = () => import("./projects/CreateProjectDialog.tsx");
const projectSettings = () => import("./projects/ProjectSettingsDialog.tsx");
const shareExport = () => import("./export/ShareExportDialog.tsx");

export function OpenChatDialog() {
  const dialog = useChatDialog((state) => state.dialog);
  switch (dialog?.kind) {
    case "create-project":
      return (
        <FeatureView
          key={dialog.kind}
          quiet
          load={createProject}
          props={{ ...dialog.presets, open: true, onClose }}
        />
      );
    case "project-settings":
      return (
        <FeatureView
          key={dialog.kind}
          quiet
          load={projectSettings}
          props={{ projectId: dialog.projectId, onClose }}
        />
      );
    case "export":
      return (
        <FeatureView
          key={dialog.kind}
          quiet
          load={shareExport}
          props={{ conversationId: dialog.conversationId, onClose }}
        />
      );
    default:
      return null;
  }
}
