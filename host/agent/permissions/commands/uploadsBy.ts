import { isMoreThanQuestion, type Upload, uploadInAddress } from "../../../../runtime/loop/Reach.ts";
import { nameSet, programAmong, startedPipelines } from "../../../../shared/commandLine.ts";

export const CLIENTS = nameSet("curl wget invoke-webrequest invoke-restmethod iwr irm");
/** Their options with something to hand over, which may also be the next word. */
const SHORT_OPTION = /^(-[fgikLnsSv#]*[FTd])(.*)$/s;
const LONG_OPTION = /^(--(?:form|data|json|upload|post|body)[a-z-]*|-(?:infile|body|form)$)=?(.*)$/is;
const READERS = nameSet("cat base64 gc get-content");
const SERVER = /^https?:\/\/(?:[^/@]*@)?([^/?#:]+)/i;

/** What a command line hands to servers, as far as its words tell. */
export function uploadsBy(commandLine: string): Upload[] {
  const commands = startedPipelines(commandLine).flatMap((pipeline) => pipeline.commands);
  const readsFile = commands.some(([first = ""]) => programAmong(READERS, first) || first.startsWith("<"));
  return commands.flatMap((words) => {
    const start = words.findIndex((word) => programAmong(CLIENTS, word));
    const args = start < 0 ? [] : words.slice(start + 1);
    // An address can hold a whole file, too.
    const isInAddress = readsFile && args.some((word) => SERVER.test(word) && word.includes("$(…)"));
    if (!isInAddress && !args.some((word, at) => handsOver(word, args[at + 1])))
      return args.flatMap(uploadInAddress);
    return [{ to: args.flatMap((word) => SERVER.exec(word)?.[1] ?? [])[0], text: commandLine }];
  });
}

export function asksServer(commandLine: string): boolean {
  const words = startedPipelines(commandLine).flatMap(({ commands }) => commands.flat());
  return words.some((word) => programAmong(CLIENTS, word));
}

function handsOver(word: string, next = ""): boolean {
  const [, option, value] = SHORT_OPTION.exec(word) ?? LONG_OPTION.exec(word) ?? [];
  if (!option) return false;
  const content = value || next;
  // A file's name, or what another command or a variable holds.
  return /T$|file$/i.test(option) || /[@<$]/.test(content) || isMoreThanQuestion(content);
}
