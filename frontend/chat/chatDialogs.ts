import { create } from "zustand";
import type { ProjectPresets } from "./projects/ProjectPresets.ts";

type ChatDialog =
  | { kind: "create-project"; presets: ProjectPresets }
  | { kind: "project-settings"; projectId: string }
  | { kind: "export"; conversationId: string };

/** The dialog that is open. It is not drawn by the row or menu that opened it, since that may disappear meanwhile. */
export const useChatDialog = create<{ dialog?: ChatDialog }>()(() => ({}));

const show = (dialog: ChatDialog | undefined) => useChatDialog.setState({ dialog });

export const openCreateProjectDialog = (presets: ProjectPresets = {}) =>
  show({ kind: "create-project", presets });
export const openProjectSettings = (projectId: string) => show({ kind: "project-settings", projectId });
export const openExportDialog = (conversationId: string) => show({ kind: "export", conversationId });
export const closeChatDialog = () => show(undefined);
