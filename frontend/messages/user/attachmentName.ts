/** The conversation keeps its copy of a file under the attachment's id and the name that the user knows. */
const STORED_COPY = /[\\/]outputs[\\/]attachments[\\/][a-z\d]+-([^\\/]+)$/;

/** The name of a file that the user has attached, by the path of its copy; nothing for any other file. */
export function attachmentName(path: string): string | undefined {
  return STORED_COPY.exec(path)?.[1];
}
