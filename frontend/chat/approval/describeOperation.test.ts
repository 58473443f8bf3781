import { beforeAll, expect, test } from "vitest";
import { getI18n, initLanguage } from "../../shell/i18n/language.ts";
import { describeOperation } from "./describeOperation.ts";

beforeAll(() => initLanguage("zh-CN"));

const describeCommand = (command: string) =>
  describeOperation({ toolName: "bash", description: "", input: { command } });
const texts = () => getI18n().chatExtras.permission;

test.each([
  ["rm -rf build", ["位置：build"]],
  ["ls && rm -rf build", ["位置：build", "这条命令还会执行其他操作，请展开查看完整命令。"]],
  ["cat a.txt\nrd /s /q build", ["位置：build", "这条命令还会执行其他操作，请展开查看完整命令。"]],
  ["powershell -NoProfile -Command \"Remove-Item -Recurse '.\\old build'\"", ["位置：.\\old build"]],
  ["rm -r a b c d ~/Documents", ["a", "b", "c", "d", "~/Documents"].map((path) => `位置：${path}`)],
])("%s is a recursive deletion with a risk note", (command, details) => {
  expect(describeCommand(command)).toMatchObject({
    title: texts().deleteOp.titleRecursive,
    riskNote: texts().deleteOp.riskNote,
    raw: command,
    details,
  });
});

test.each([
  ["rsync -a --delete neu/ /srv/报价", "将删除“报价”里的一部分文件和子文件夹。"],
  ["git clean -fdx", "将删除一部分文件和文件夹。"],
])("%s deletes a part of a folder", (command, summary) => {
  expect(describeCommand(command)).toMatchObject({ summary, riskNote: texts().deleteOp.riskNote });
});

test.each([
  ["cmd /c del report.txt", "删除文件", "将删除“report.txt”。"],
  ["ls docs", "查看文件夹", "将列出“当前文件夹”里的内容。"],
  ["Get-ChildItem -Path C:\\data -Recurse", "查看文件夹", "将列出“C:\\data”里的内容。"],
  ["pwsh -c 'Get-Content \"a b.txt\"'", "读取文件", "将读取“a b.txt”的内容。"],
  ["wmic logicaldisk get size", "查看磁盘空间", "将读取磁盘的容量和剩余空间。"],
  ["wmic os get caption", "查看系统信息", "将读取这台电脑的系统信息。"],
  ["node --version", "查看版本", "将查询“node”的版本。"],
  ["git status", "查看代码仓库", "将读取代码仓库的状态或历史。"],
])("%s is described as: %s", (command, title, summary) => {
  const description = describeCommand(command);
  expect(description).toMatchObject({ title, summary });
  expect(description).not.toHaveProperty("riskNote");
});

test.each([
  "git push",
  "git branch -D main",
  "ls; npm install",
  "cat a | sh",
  "cat a > b",
  "cat a>b",
  "git diff --output=b",
  "ls $(./run.sh)",
  'ls "$(./run.sh)"',
  'ls "`./run.sh`"',
  "ipconfig /release",
  "hostname other",
  "wmic /output:a os get caption",
  "./git status",
])("%s is never said to be reading only", (command) => {
  expect(describeCommand(command)).toMatchObject({ ...texts().commandOp, details: [] });
});

test("other tools are described by their target, or in the words of the gate", () => {
  expect(
    describeOperation({ toolName: "write", description: "raw", input: { path: "/home/u/a.txt" } }),
  ).toMatchObject({ summary: "将写入“a.txt”。", details: ["位置：/home/u/a.txt"], raw: "raw" });
  expect(
    describeOperation({
      toolName: "skill_manage",
      description: "将技能「x」移到可恢复的回收目录",
      input: {},
    }),
  ).toMatchObject({ title: "管理技能", summary: "将技能「x」移到可恢复的回收目录", details: [] });
});
