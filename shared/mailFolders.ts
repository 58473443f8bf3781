/**
 * What mail programs call the usual folders, in lower case and without spaces. The kinds stand in the order in which
 * they are shown; where a mailbox has several folders of one kind, the earlier name counts.
 */
const NAMES = {
  inbox: ["inbox", "收件箱"],
  sent: ["sent", "sentitems", "sentmessages", "sentmail", "已发送", "已发送邮件", "已发送邮件箱", "已发邮件"],
  drafts: ["drafts", "draft", "草稿箱", "草稿"],
  archive: ["archive", "archives", "归档", "存档"],
  trash: ["trash", "deleted", "deleteditems", "deletedmessages", "bin", "已删除", "已删除邮件"],
};

/** On some servers the usual folders lie inside of one of these. */
const USUAL_PARENT = /^(inbox|\[gmail\]|\[google mail\])[./]/i;

export type MailFolderKind = keyof typeof NAMES;

export const MAIL_FOLDER_KINDS = Object.keys(NAMES) as MailFolderKind[];

/** The kind of a usual mail folder; `undefined` for one that the user has created. */
export function kindOfFolder(path: string): MailFolderKind | undefined {
  return MAIL_FOLDER_KINDS.find((kind) => NAMES[kind].includes(usualName(path)));
}

export function folderOfKind(kind: MailFolderKind, paths: string[]): string | undefined {
  return NAMES[kind].flatMap((name) => paths.filter((path) => usualName(path) === name))[0];
}

function usualName(path: string): string {
  return path.replace(USUAL_PARENT, "").replaceAll(" ", "").toLowerCase();
}
