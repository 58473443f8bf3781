import { expect, test } from "vitest";
import { findDeletions } from "./deletions.ts";

function isRecursiveDelete(commandLine: string): boolean {
  return findDeletions(commandLine).some(({ isRecursive }) => isRecursive);
}

test.each([
  "rm -rf build",
  "rm -fr build",
  "rm build -R",
  "rm --recursive --force build",
  "/bin/rm -r build",
  "rm -rf$IFS/build",
  `rm$\{IFS}-r$\{IFS}build`,
  "\\rm -r build",
  "ls && rm -rf build",
  "ls || rm -rf build",
  "cd a; rm -r build",
  "ls\nrm -r build",
  "rm \\\n  -rf build",
  "sleep 1 & rm -r build",
  "sudo -u root rm -rf build",
  "if true; then rm -rf build; fi",
  "echo $(rm -rf build)",
  'echo "gone: $(rm -rf build)"',
  "(cd x && rm -rf build)",
  'bash -c "cd x && rm -rf build"',
  "bash -c 'sh -c \"rm -rf build\"'",
  "echo 'rm -rf build' | sh",
  "ls | xargs rm -rf",
  "find build -delete",
  "find build -type f -exec rm {} +",
  "find build | xargs -r rm",
  "npx rimraf build",
  "rd /s /q build",
  "rmdir /S build",
  "cmd //c rd //s //q build",
  'cmd /c "rd /s/q build"',
  "del /f /s *.tmp",
  "Remove-Item build -Recurse -Force",
  "remove-item -r build",
  "ri build -rec",
  "rm -Recurse:$true build",
  "Get-ChildItem build -Recurse | Remove-Item",
  "Get-ChildItem | % {ri $_ -Recurse}",
  'powershell -NoProfile -Command "Remove-Item -Recurse .\\build"',
])("%s deletes recursively", (commandLine) => {
  expect(isRecursiveDelete(commandLine)).toBe(true);
});

test.each([
  "rm report.txt",
  "rm -f report.txt",
  "Remove-Item report.txt -Force",
  "rmdir empty",
  "del report.txt",
  "ls -R 2>&1",
  "ls *.tmp | xargs -r rm",
  "grep -r rm src",
  'grep -rn "rm -rf" src',
  'git commit -m "Avoid rm -rf build"',
  "cp -r a b; rm c",
  "npm install --recursive",
  "echo rm -rf build",
  "",
])("%j does not", (commandLine) => {
  expect(isRecursiveDelete(commandLine)).toBe(false);
});

test("deletions say what they delete, and in which language", () => {
  expect(findDeletions('ls; rm -rf "my folder" b 2>/dev/null && del /q c.txt')).toEqual([
    { isRecursive: true, isPowerShell: false, targets: ["my folder", "b"] },
    { isRecursive: false, isPowerShell: false, targets: ["c.txt"] },
  ]);
  expect(findDeletions("Remove-Item -Path C:\\data -Recurse -ErrorAction Ignore")).toEqual([
    { isRecursive: true, isPowerShell: true, targets: ["C:\\data"] },
  ]);
  expect(findDeletions("find /tmp/a -name '*.log' -delete")).toEqual([
    { isRecursive: true, isPowerShell: false, targets: ["/tmp/a"] },
  ]);
});

test("a hostile command line is judged in no time", () => {
  const started = performance.now();
  for (const piece of ["rm ", "$(", '"', "'", "\\", 'bash -c "', "{", "find ", "rm|"]) {
    isRecursiveDelete(piece.repeat(100_000 / piece.length));
  }
  expect(performance.now() - started).toBeLessThan(5_000);
});
