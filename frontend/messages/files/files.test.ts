import { expect, test } from "vitest";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { getFileTypeInfo, getOpenWithLabel, isImageFile } from "./fileTypes.ts";
import { formatFileSize } from "./formatFileSize.ts";
import { turnDeliverables, writtenFiles } from "./turnDeliverables.ts";

test.each([
  ["报价单.PDF", "PDF", "Document", false],
  ["backup.tar.gz", "GZ", "Archive", false],
  ["v1.2/README", "FILE", "File", false],
  ["C:\\out.d\\table.tsv", "TSV", "Spreadsheet", false],
  ["logo.svg", "SVG", "Image", false],
  ["photo.JPG", "JPG", "Image", true],
])("%s is a %s (%s)", (path, label, category, isImage) => {
  expect({ ...getFileTypeInfo(path), isImage: isImageFile(path) }).toMatchObject({
    label,
    category,
    isImage,
  });
});

test("comma-separated tables open with a known program, tab-separated ones do not", () => {
  expect([getOpenWithLabel("a.csv"), getOpenWithLabel("a.tsv")]).toEqual(["Excel", ""]);
});

test.each([
  [0, "0 B"],
  [1023, "1023 B"],
  [1536, "1.5 KB"],
  [100 * 1024, "100 KB"],
  [1024 * 1024 - 512, "1024 KB"],
  [2 ** 20, "1.0 MB"],
  [2 ** 50, "1024 TB"],
  [-1, ""],
  [Number.NaN, ""],
])("%s bytes are %j", (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text);
});

test.each([
  ["C:\\a\\b.txt", "b.txt"],
  ["/a/folder/", "folder"],
  ["/", "/"],
])("the name of %s is %s", (path, name) => {
  expect(baseName(path)).toBe(name);
});

test("a turn's files come once each, in the order in which they were finished", () => {
  const call = (id: string, endTime: number | undefined, path: string, more: object = {}): ChatToolCall => ({
    id,
    name: "write",
    input: {},
    isExecuting: false,
    endTime,
    fileEffects: [{ path, operation: "write", role: "deliverable", source: "declared", ...more }],
  });
  const files = writtenFiles([
    call("late", undefined, "/out/late.md"),
    call("again", 3, "C:\\Out\\REPORT.docx", { description: " The report " }),
    call("first", 1, "C:/out/report.docx"),
    call("script", 2, "/out/make.py"),
    { ...call("failed", 1, "/out/failed.md"), isError: true },
  ]);
  expect(files).toEqual([
    { path: "C:/out/report.docx", description: "The report" },
    { path: "/out/make.py" },
    { path: "/out/late.md" },
  ]);
  expect(turnDeliverables(files).map(({ path }) => path)).toEqual(["C:/out/report.docx", "/out/late.md"]);
  expect(turnDeliverables([{ path: "/out/make.py" }])).toHaveLength(1);
});
