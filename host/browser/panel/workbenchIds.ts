// A workbench id names a tab of any kind, such as "browser:…" or "file:…". Such ids stand in saved state files, so
// their form must not change.

const composing = (kind: string) => (innerId: string) => `${kind}:${innerId}`;

const parsing = (kind: string) => (workbenchId: string | null) =>
  workbenchId?.startsWith(`${kind}:`) ? workbenchId.slice(kind.length + 1) : undefined;

export const browserWorkbenchId = composing("browser");
export const fileWorkbenchId = composing("file");
export const auxWorkbenchId = composing("aux");

export const parseBrowserWorkbenchId = parsing("browser");
export const parseFileWorkbenchId = parsing("file");
export const parseAuxWorkbenchId = parsing("aux");
