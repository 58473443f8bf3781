import { expect, test } from "vitest";
import { isWorkspacePath, normalizedFsPath, parentDirectoryOf, parsePath } from "./fsPaths.ts";

test.each([
  ["d:/Work/offers", "D:\\work", true],
  ["D:\\workshop", "D:\\work", false],
  ["E:\\work\\a", "D:\\work", false],
  ["D:", "D:\\", true],
  ["//nas/Sales/2026", "\\\\NAS\\sales\\", true],
  ["\\\\nas\\public\\a", "\\\\nas\\sales", false],
  ["/home/li/offers", "/home/li/", true],
  ["/home/li/Offers", "/home/li/offers", false],
  ["/home/li/Müller/offers".normalize("NFD"), "/home/li/Müller", true],
  ["offers/a", "/offers", false],
  // Without a separator it is no drive, and without a share no server.
  ["D:work", "D:\\", false],
  ["//nas", "/nas", true],
])("%s lies in %s: %s", (path, folder, isInside) => {
  expect(isWorkspacePath(parsePath(path), parsePath(folder))).toBe(isInside);
});

test.each([
  ["C:\\Users\\li\\", "c:/users/LI", "C:\\Users"],
  ["C:\\a", "c:/A/", "C:\\"],
  ["\\\\nas\\sales\\a", "//NAS/Sales/A", "\\\\nas\\sales"],
  ["/home/li/", "/home//li", "/home"],
  ["/", "/", "/"],
])("%s and %s are one path, in %s", (path, spelling, parent) => {
  expect(normalizedFsPath(path)).toBe(normalizedFsPath(spelling));
  expect(parentDirectoryOf(path)).toBe(parent);
});
