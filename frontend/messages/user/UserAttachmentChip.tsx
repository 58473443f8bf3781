import { baseName } from "../../../shared/fileNames.ts";
import { useChatScope } from "../chatScope.ts";
import { FileChip } from "../files/FileChip.tsx";
import { openFile } from "../files/openFile.ts";

/** The conversation keeps its copy of a file under the attachment's id and the name that the user knows. */
const STORED_COPY = /[\\/]outputs[\\/]attachments[\\/][a-z\d]+-([^\\/]+)$/;

/** A file or folder that the user attached. */
export function UserAttachmentChip({ path }: { path: string }) {
  const scope = useChatScope();
  const name = STORED_COPY.exec(path)?.[1] ?? baseName(path);
  return <FileChip path={path} name={name} title={path} onPress={() => void openFile(path, scope)} />;
}
