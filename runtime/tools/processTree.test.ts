import { expect, test } from "vitest";
import { windowsIdsOf } from "./processTree.ts";

/** Of two commands in the bash of Git for Windows: "(sleep 99 &) ; node server.js | tee log", and another one. */
const list = `      PID    PPID    PGID     WINPID   TTY         UID    STIME COMMAND
     1851       1    1851      21032  ?         197609 10:42:07 /usr/bin/bash
     1853       1    1851      17420  ?         197609 10:42:07 /usr/bin/sleep
     1854    1851    1851      19988  ?         197609 10:42:07 /c/Program Files/nodejs/node
S    1855    1851    1855       8256  ?         197609 10:42:07 /usr/bin/tee
     1856    1855    1856      11904  ?         197609 10:42:07 /usr/bin/bash
     1840       1    1840      14544  ?         197609 10:41:55 /usr/bin/bash
     1861    1840    1840       5120  ?         197609 10:42:09 /usr/bin/ps
`;

test("all that a command in Git Bash has started is found by its Windows number, and nothing of another", () => {
  expect(windowsIdsOf(1851, list)).toEqual([21032, 17420, 19988, 8256, 11904]);
  expect(windowsIdsOf(Number.NaN, list)).toEqual([]);
});
