import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { isWorkspacePath, joinPath, parsePath } from "../../shell/desktopBridge/fsPaths.ts";

/**
 * The path of a file that a document names by a relative or full path, such as "pictures/a.png". Nothing if the file
 * lies neither in the workspace nor below the document's folder: the path could name another computer, and Windows
 * would send the user's login there.
 */
export function placeBeside(
  documentPath: string,
  workspaceRoot: string | null,
  target: string,
): string | undefined {
  if (/^(\w{2,}:|#)/.test(target)) return undefined;
  const named = parsePath(percentDecoded(target.replace(/[?#].*$/s, "")));
  const document = parsePath(documentPath);
  const folder = { ...document, segments: document.segments.slice(0, -1) };
  const segments = named.root ? [] : [...folder.segments];
  for (const name of named.segments) {
    if (name === "..") segments.pop();
    else if (name !== ".") segments.push(name);
  }
  const place = { ...(named.root ? named : folder), segments };
  const isOwn = [workspaceRoot && parsePath(workspaceRoot), folder].some(
    (root) => root && isWorkspacePath(place, root),
  );
  return isOwn ? joinPath(place, segments) : undefined;
}
