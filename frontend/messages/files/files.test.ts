import { expect, test } from "vitest";
import { baseName } from "../../../shared/fileNames.ts";
import { getFileTypeInfo, getOpenWithLabel, isImageFile } from "./fileTypes.ts";
import { formatFileSize } from "./formatFileSize.ts";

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
