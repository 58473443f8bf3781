import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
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
  "find build -type f -exec unlink {} \\;",
  "git clean -fdx",
  "git -C build clean -d --force rm",
  "sudo -u git rsync -a --delete empty/ build",
  "rsync -a --delete-after empty/ build",
  "robocopy empty build /MIR",
  "cmd //c robocopy empty build //e //purge",
  "npx rimraf build",
  "rd /s /q build",
  "rmdir /S build",
  "cmd //c rd //s //q build",
  'cmd /c "rd /s/q build"',
  "cmd /c rd/s/q build",
  `cmd /c "echo don't & r^d /s /q build & echo can't"`,
  "node_modules\\.bin\\rimraf build",
  'cd "C:\\work\\"; rm -r build',
  "<# it's old #> Remove-Item build -Recurse",
  'Write-Host "a`n"; rm -r build; Write-Host "b`n"',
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
  "unlink report.txt",
  "git clean -ndx",
  "git commit -m clean",
  "git -C clean status",
  "rsync -avn --delete a/ b",
  "rsync -a a/ b",
  "robocopy a b /E",
  "grep -r rm src",
  'grep -rn "rm -rf" src',
  'git commit -m "Avoid rm -rf build"',
  "cp -r a b; rm c",
  "npm install --recursive",
  "echo rm -rf build",
  "ls # and no rm -rf build",
  "# it's text\necho 'rm -rf build'",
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
  expect(findDeletions("robocopy D:\\empty C:\\data /MIR")).toEqual([
    { isRecursive: true, isPowerShell: false, targets: ["C:\\data"], isPartial: true },
  ]);
  expect(findDeletions("find /tmp/a -name '*.log' -delete")).toEqual([
    { isRecursive: true, isPowerShell: false, targets: ["/tmp/a"] },
  ]);
});

test.skipIf(process.platform === "win32")("whenever bash deletes recursively, it was foreseen", () => {
  const noise = [
    "",
    "# we don't need the old output\n",
    'true # say "when\n',
    "cat <<EOF\nIt's here\nEOF\n",
    "cat <<-'END'\n\tA \"quote\n\tEND\n",
    `echo "$(echo "it's")"; `,
    "echo it\\'s a\\\\; ",
    "echo $'it\\'s'; ",
    "echo `echo # x`; ",
    `echo a#b $# $\{x:- # }; `,
  ];
  const deletions = [
    "rm -rf build",
    "r\\m -rf build",
    "r\\\nm -\\r build",
    "'r'\"m\" build -R",
    "$'\\x72m' -r build",
    "rm $(echo build) `echo b` -r",
    "rm>/dev/null 'a;b' -r",
    `echo "$(rm -r build)"`,
    `echo "$(case a in a) rm -r build;; esac)"`,
    "b\\ash -c 'rm -r build'",
    "sh <<< 'rm -r build'",
    "sh <<EOF\n# it's old\nrm -r build\nEOF",
    "cat <<EOF\n# $(rm -r build)\nEOF",
  ];
  const lines = noise.flatMap((before) =>
    deletions.flatMap((deletion) => [before, "echo it's"].map((after) => `${before}${deletion}\n${after}`)),
  );
  const folder = mkdtempSync(join(tmpdir(), "tavo-deletions-"));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  writeFileSync(join(folder, "rm"), '#!/bin/sh\necho "$@" >&3\n', { mode: 0o755 });
  const deletes = (line: string) => {
    const { output } = spawnSync("bash", ["-c", line], {
      cwd: folder,
      env: { PATH: `${folder}:${process.env.PATH}` },
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    return /(^| )-r/i.test(String(output[3]));
  };
  expect(lines.filter((line) => !deletes(line))).toEqual([]);
  expect(lines.filter((line) => !isRecursiveDelete(line))).toEqual([]);
});

test("a hostile command line is judged in no time", () => {
  // The processor's time, not the clock's: work that grew with the square of the length would take minutes.
  const started = process.cpuUsage();
  for (const piece of [
    "rm ",
    "$(",
    '"',
    "'",
    "\\",
    'bash -c "',
    "{",
    "find ",
    "rm|",
    '"$(',
    "<<a\n",
    "`",
    "$'",
    "$\u007b",
    "sh <<a\n'$(",
  ]) {
    isRecursiveDelete(piece.repeat(100_000 / piece.length));
  }
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(15_000);
});
