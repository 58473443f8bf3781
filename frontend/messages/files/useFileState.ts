import { useEffect, useState } from "react";
import { resolveFileSource } from "../../conversations/outputs/outputSnapshots.ts";
import { stat } from "../../shell/desktopBridge/fileSystem.ts";
import { useChatScope } from "../chatScope.ts";

interface FileState {
  isMissing: boolean;
  isDirectory: boolean;
  size?: number;
}

const unknown: FileState = { isMissing: false, isDirectory: false };

/** Whether a file that a message names exists, and its size. Read when it is near the visible part of the page. */
export function useFileState(path: string, isNear: boolean): FileState {
  const { conversationId, workspacePath, outputsRev } = useChatScope();
  const [state, setState] = useState(unknown);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision says that the files have changed
  useEffect(() => {
    // Without a conversation, as while a message is being sent, nothing says in which folders the file may lie.
    if (!isNear || !conversationId) return;
    let isCurrent = true;
    readState(path, conversationId, workspacePath).then(
      (read) => isCurrent && setState(read),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [isNear, conversationId, path, workspacePath, outputsRev]);

  return state;
}

async function readState(
  path: string,
  conversationId: string | undefined,
  workspacePath: string | null,
): Promise<FileState> {
  const source = await resolveFileSource(conversationId, path, workspacePath);
  if (source.status !== "available") return { isMissing: true, isDirectory: false };
  if (source.isDirectory) return { isMissing: false, isDirectory: true };
  const { size } = await stat(source.path);
  return { isMissing: false, isDirectory: false, size };
}
