import { expect, test } from "vitest";
import { setLanguage } from "../../../shell/i18n/language.ts";
import { knowledgeReferencePolicy } from "../references/KnowledgeReferencePolicy.ts";
import { composeMessage } from "./composeMessage.ts";

setLanguage("zh-CN");

const mail = { accountId: "a1", mailbox: "INBOX", uid: 7, subject: "报价", from: "Nguyen" };
const page = { kind: "document" as const, path: "产品 (2026)/100%.md", title: "目录", rootPath: "/kb" };
const folder = { ...page, kind: "directory" as const };
const pageToken = knowledgeReferencePolicy.token(page.path);
const folderToken = knowledgeReferencePolicy.token(folder.path, "directory");

const mailBlock = "【引用邮件】\n主题：报价\n发件人：Nguyen\n邮箱账户 ID：a1\n文件夹：INBOX\n邮件 UID：7";
const pageBlock = "【引用知识库文档】\n标题：目录\n知识页面：产品 (2026)/100%.md\n知识库根目录：/kb";
const folderBlock = "【引用知识库目录】\n标题：目录\n目录路径：产品 (2026)/100%.md\n知识库根目录：/kb";

test.each([
  ["plain text", "\n找三家\n采购商  \n", "找三家\n采购商"],
  ["skills and experts stay", "/wiki 问 @小李", "/wiki 问 @小李"],
  ["a cited mail", "回复 #邮件(7) 这封", `${mailBlock}\n\n回复 这封`],
  ["a mail nobody knows", "回复 #邮件(8) 这封", "回复 这封"],
  ["a mail alone", "#邮件(7)", expect.stringMatching(/^【引用邮件】.*\n\n请读取并处理这封邮件/s)],
  ["a page alone", pageToken, expect.stringContaining(`${pageBlock}\n\n请先读取并概括`)],
  [
    "page and folder",
    `${folderToken}${pageToken}`,
    expect.stringMatching(/^【引用知识库文档】.*请先浏览引用的/s),
  ],
  ["a folder with words", `看 ${folderToken}`, `${folderBlock}\n\n看`],
  [
    "page and mail",
    `${pageToken}#邮件(7)`,
    expect.stringMatching(/^【引用知识库文档】.*\n\n【引用邮件】.*请读取并处理/s),
  ],
  ["a broken token", "#知识库(100%)", ""],
  // What is pasted from a table or a program means something by its tabs and indentation.
  ["empty cells", "\tQuantity\tPrice\nHoa Binh\t\t820000", "\tQuantity\tPrice\nHoa Binh\t\t820000"],
  ["columns", "#邮件(8) Lamp    500    8.60", "Lamp    500    8.60"],
  ["indentation", "if x:\n    go()", "if x:\n    go()"],
])("%s", (_name, text, message) => {
  expect(composeMessage({ text, mailRefs: [mail], knowledgeRefs: [page, folder] })).toEqual(message);
});
