import { useChatScope } from "../chatScope.ts";
import { FileChip } from "../files/FileChip.tsx";
import { showInFolder } from "../files/openFile.ts";

/** A file or folder that the user attached: a press shows where it is. */
export function UserAttachmentChip({ path }: { path: string }) {
  const scope = useChatScope();
  return <FileChip path={path} title={path} onPress={() => void showInFolder(path, scope)} />;
}
