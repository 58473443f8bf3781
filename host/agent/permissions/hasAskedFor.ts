import type { Lesson } from "../../../runtime/loop/Reach.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { textIn } from "../textIn.ts";
import { saidByUser, writtenByUser } from "./saidByUser.ts";

/** How users ask to keep or drop what they point to, which others may have written. */
const NOTING =
  /记[住下到在进]|记一下|(?<![别不要])忘|remember(?! to)|(?<!n't |not )forget|keep in mind|\bnote (it|this|that|down)\b|merk|notier|vergiss(?! nicht)/i;
/** How they say themselves what is to hold from now on. */
const LASTING =
  /记得|忘|以后|今后|从现在|remember to|forget|from now on|always|never|next time|in future|vergiss|ab jetzt|immer|künftig/i;
export const SAVING = new RegExp(`${NOTING.source}|${LASTING.source}`, "i");
const SKILL = /技能|流程|模板|做法|skill|workflow|template|vorlage/i;
const EXPERT = /专家|助手|代理|角色|expert|agent|assistant/i;

export type Wish = Lesson | { kind: "upload" | "program" | "deletion" | "address"; text: string };

/** How users speak of each. Whoever says it otherwise is asked once more. */
const WORDS: Readonly<Record<Wish["kind"], readonly RegExp[]>> = {
  task: [
    /任务|定时|提醒|自动|每(天|日|周|月|年|早|晚|隔|个|小时|分钟|星期|半|[一二两三四五六七八九十\d])/,
    /task|aufgabe|schedul|remind|automat|daily|weekly|monthly|hourly|erinner|täglich|wöchentlich/i,
    /\b(every|each|jede\w?)\s+(\S+\s+)?\S*(day|week|month|morning|noon|evening|night|hour|minute|tag|woche|monat|morgen|abend|stunde)/i,
  ],
  server: [/mcp|服务器|连接|接入|安装|server|connect|install|verbind|einricht/i],
  skill: [SKILL, SAVING],
  expert: [EXPERT],
  memory: [NOTING],
  knowledge: [
    NOTING,
    /知识|资料|收录|收[进入]|入库|库里|导入|录入|整理|归档|存|学习|更新/,
    /knowledge|wiki|\b(save|store|add|import|ingest|file|keep|learn|update)\b/i,
    /(?<![没不])错|不对|改(?![天了进善期变])|[更纠]正|\b(wrong|correct|change|fix)\b|falsch|korrigier|änder[en]/i,
    /wissens|speicher|ablegen|\b(leg|lies|nimm|trag)e?\b.{0,99}\b(ab|ein|auf)\b|aktualisier|import/i,
  ],
  upload: [
    /上传|提交|发布|上架|填|登记|注册|报名|申请|同步|推送|接口|参展(?!商)|展位|投标|报个|关税|税率/,
    /upload|submit|publish|register|sign (\w+ )?up|fill|sync|\bpost\b|\bapi\b|\bapply|enrol|listing\b|onboarding|duties|tariff/i,
    /hochladen|lade\b.{0,99}\bhoch|einreich|veröffentlich|anmeld|melde\b.{0,99}\ban\b|bewirb|inserat|zölle|zollsatz/i,
    // Who names the place may put it in any words; what lies there and goes into a table is no upload.
    /[传挂放发交加弄录][到给进].{0,8}(站|店|平台|商城|系统|亚马逊)|[在到].{0,8}(站|店|平台|系统)上?.{0,8}[弄建订]/,
    /\b(put|add|attach|share|send(?! me)|list(?! (the|all|what)))\b[^.!?\n]{0,99}\b(on|to|into|through)\s+(\S+\s+){0,3}(\w*site|portal|platform|marketplace|store|shop|form|fair)\b(?!.{0,99} (in)?to )/i,
    /\b(stell|trag|schick|lad|häng|gib)e?\b[^.!?\n]{0,99}\s(auf|ins?|im|an|bei|über)\s+(d\S+\s+)?\S*(seite|portal|plattform|markt\S*|shop|formular|verzeichnis)\b(?!.{0,99} in )/i,
  ],
  program: [
    /安装|装(个|一下)|脚本|程序|命令/,
    /install|\bscripts?\b|\bcurl\b|\b(run|start|execute)\b.{0,40}\b(program|tool|command|app|code)\b|\bskript|\bprogramm\b|befehl/i,
  ],
  deletion: [
    /删|清[理空除]|去掉|移[除到走动]|扔|不要|整理|改名|命名|替换|合并/,
    /delet|remov|clean|clear|tidy|get rid|throw|eras|renam|\bmove|replac|organi[sz]|merge|lösch|entfern|räum|umbenenn|verschieb|ersetz/i,
  ],
  address: [
    // "An update on my mails" is none.
    /(?<!什么|没有?|新|的)更新(?!了?[吗么])|改(?![了天进善期变])|变更|录入|登记|填|补[充全]|同步|维护|更正|纠正|替换|换[成为]|[写记加存放][到进入]/,
    /(?<!\b(an?|any|quick|short|the|latest|status|news) )\bupdate(?! on)\b|up to date|\b(change|correct|replace|fill|complete|enter|adapt|adjust|amend|edit|fix|sync|maintain)\b/i,
    /\b(put|add|copy|save|record|move|note|import)\b[^.!?\n]{0,99}\b(in|into|to|down)\b/i,
    /(用|按|寄|发到).{0,9}新.{0,6}(地址|账[户号]|邮箱)/,
    /\b(with|use|to|mit|an)\b[^.!?\n]{0,30}\b(new|neuen?)\b[^.!?\n]{0,20}(address|account|adresse|anschrift|konto)/i,
    /aktualisier|(?<!hat sich |was )(ge)?änder[en]\b|korrigier|ersetz|ergänz|pfleg|anpass|übernimm|übernehm|\b(trag|pass|füll)e?\b.{0,99}\b(ein|nach|an|aus)\b|eintrag|auf den neuesten stand/i,
  ],
  file: [SAVING, SKILL, EXPERT, /规则|rule|instruction|regel/i],
};

const YES =
  /^\s*(yes|yeah|yep|ok|okay|sure|agreed|go (ahead|on)|continue|do (it|so|that)|ja|gern|gerne|klar|genau|mach (das|es)|weiter|einverstanden|继续|好|可以|行|嗯|对|是|要|同意|没问题|当然|麻烦)[的吧啊呀了你谢请]*(?!\p{L})/iu;

/** Whether the user's own words speak of such a thing; what is to be remembered, he may just have said. */
export function hasAskedFor({ kind, text }: Wish, messages: readonly ChatMessage[]): boolean {
  // "They wrote: we take 60 days. Note it on their page."
  const ownWords = kind === "knowledge" ? writtenByUser : saidByUser;
  const said = messages
    .slice(kind === "address" ? lastRequestIn(messages) : 0)
    .flatMap((message, at, all) => {
      const words = ownWords(message);
      const before = all[at - 1];
      const isYes = before?.role === "assistant" && words.some((one) => YES.test(one));
      return isYes ? [...words, lastQuestionIn(textIn(before))] : words;
    });
  return (
    said.some((words) => WORDS[kind].some((way) => way.test(words))) ||
    ((kind === "memory" || kind === "knowledge") &&
      (isRetold(text, said.join("\n"), 1 / 2) || isRetold(text, lastingWishesIn(said), 1 / 4)))
  );
}

function lastingWishesIn(said: string[]): string {
  const sentences = said.flatMap((text) => text.split(/[.!?]\s|[。！？\n]/));
  return sentences.filter((sentence) => LASTING.test(sentence)).join("\n");
}

/** Later mails have nothing to do with what he asked for before. */
function lastRequestIn(messages: readonly ChatMessage[]): number {
  const isRequest = (words: string) => words.trim() !== "" && !YES.test(words);
  return Math.max(
    messages.findLastIndex((message) => writtenByUser(message).some(isRequest)),
    0,
  );
}

/** With the rest of its line, and what stands below: often a list. */
function lastQuestionIn(answer: string): string {
  const mark = Math.max(answer.lastIndexOf("?"), answer.lastIndexOf("？"));
  return mark < 0 ? "" : answer.slice(answer.lastIndexOf("\n", mark) + 1);
}

/** At least this share of its words is his, and every figure. "From today on" is kept with the date. */
export function isRetold(text: string, said: string, share: number): boolean {
  const known = new Set(wordsIn(`${said} ${today()}`));
  const words = wordsIn(text);
  const others = words.filter((word) => !known.has(word));
  return others.length <= words.length * (1 - share) && !others.some((word) => /\d/.test(word));
}

/** With and without zeros: models write both. */
const today = () => ["sv", "zh"].map((language) => new Date().toLocaleDateString(language)).join(" ");

/** A Chinese character counts as one. "From now on" says nothing of what is meant. */
function wordsIn(text: string): string[] {
  return (
    text
      .split(LASTING)
      .join(" ")
      .toLowerCase()
      .match(/\p{Script=Han}|[[\p{L}\p{N}]--\p{Script=Han}]+/gv) ?? []
  );
}
