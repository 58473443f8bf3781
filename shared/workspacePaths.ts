/** Two spellings of one folder have the same identity. */
export function workspaceIdentity(workspacePath: string): string {
  return workspacePath.trim().replaceAll("\\", "/").replace(/\/+$/, "").toLowerCase();
}

/** A folder that was made for one conversation, named by the second of its making. */
export function isAutoCreatedScratchWorkspace(workspacePath: string): boolean {
  return /(^|\/)\.tavo\/workspace\/\d{4}(-\d{2}){5,6}\/?$/.test(workspacePath.replaceAll("\\", "/"));
}
