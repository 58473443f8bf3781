import { expect, test } from "vitest";
import { formatArgs, parseArgs } from "./parseArgs.ts";

test.each([
  [String.raw`a "b c"  'd e' f\ g ""`, ["a", "b c", "d e", "f g", ""]],
  [
    String.raw`C:\Users\li "D:\My Files\报价" \\server\share`,
    ["C:\\Users\\li", "D:\\My Files\\报价", "\\\\server\\share"],
  ],
  [String.raw`--name="say \"hi\"" 'D:\' "open`, ['--name=say "hi"', "D:\\", "open"]],
  [`"it's" '"it'"'"'s" \\ "' end\\`, ["it's", `"it's" \\ "`, "end\\"]],
])("%s is split, and written so that it reads back the same", (line, args) => {
  expect(parseArgs(line)).toEqual(args);
  expect(parseArgs(`${formatArgs(args)} last`)).toEqual([...args, "last"]);
});
