import { useChatScope } from "../chatScope.ts";
import { FileChip } from "../files/FileChip.tsx";
import { openFile } from "../files/openFile.ts";

/** A file or folder that the user attached. */
export function UserAttachmentChip({ path }: { path: string }) {
  const scope = useChatScope();
  return <FileChip path={path} title={path} onPress={() => void openFile(path, scope)} />;
}
