import { makeSchema, text } from "../../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import { CONVERSATION_TITLE_EVENT, type ConversationTitleEvent } from "../../../shared/api/conversations.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";
import type { RealtimeEventService } from "../../api/RealtimeEventService.ts";

/** In letters; a Chinese character is as wide as two. */
const WIDTHS = { least: 3, most: 48 };
const LENGTHS = `不超过 ${WIDTHS.most / 2} 个汉字或 ${WIDTHS.most} 个字母`;
const MAX_KNOWN_CONVERSATIONS = 1_000;

type TitledRun = Pick<BackendToolContext["request"], "conversationId" | "autoTitlePending">;

const TITLE_LABEL_PREFIX = /^[#*\s]*((会话|对话)?标题|title)\s*[:：]/i;
const TITLE_EDGE_DECORATION = /^(#+\s|[*`\s])+|[*`\s]+$/g;
/** Only a pair around the whole: one around its first or last word belongs to the title. */
const TITLE_WRAPPING = /^["'“‘「『《]([^"“”「」『』《》]*)["'”’」』》][。.]?$/;
const TITLE_TRAILING_PUNCTUATION = /[。.，,；;：:！!？?、…\s]+$/;

const parameters = makeSchema(
  {
    title: text(`会话标题，${LENGTHS}，概括用户当前要完成的事项。不要带“标题：”前缀、引号或句号。`),
  },
  ["title"],
);

/** Gives each conversation one title by the agent, and no second. */
export class ConversationTitles {
  readonly #events: Pick<RealtimeEventService, "publish">;
  /** Those that the agent was asked to name, and whether it has. */
  readonly #conversations = new Map<string, boolean>();

  constructor(events: Pick<RealtimeEventService, "publish">) {
    this.#events = events;
  }

  /** Whether the conversation's runs have the tool: also the later ones, since other tools would cost the vendor's cache. */
  isForAgent({ conversationId, autoTitlePending }: TitledRun): boolean {
    const known = this.#conversations;
    if (autoTitlePending && !known.has(conversationId)) {
      known.set(conversationId, false);
      const [oldest = conversationId] = known.keys();
      if (known.size > MAX_KNOWN_CONVERSATIONS) known.delete(oldest);
    }
    return known.has(conversationId);
  }

  give({ conversationId, autoTitlePending }: TitledRun, title: string): void {
    if (!autoTitlePending || this.#conversations.get(conversationId))
      throw new Error("本会话已经命名过了，无需重复调用");
    this.#conversations.set(conversationId, true);
    this.#events.publish(CONVERSATION_TITLE_EVENT, {
      conversationId,
      title,
    } satisfies ConversationTitleEvent);
  }
}

/** Only for a conversation that begins with a placeholder for its title. */
export function createConversationTitleTool(
  { request }: BackendToolContext,
  titles: ConversationTitles,
): BackendToolSpec[] {
  if (!titles.isForAgent(request)) return [];
  return [
    defineBackendTool({
      name: "conversation_title_set",
      description: `给当前会话起一个标题，显示在左侧会话列表。仅在本会话第一轮、正式回答之前调用一次；调用后不要再调用，也不要在回复里提及这次命名。title 概括用户要完成的事，只填标题本身。`,
      parameters,
      isForParentOnly: true,
      reach: reachesNothing,
      async execute({ title: written }) {
        const title = sanitizeConversationTitle(written);
        if (!title) throw new Error(`title 必须是纯标题，${LENGTHS}，不要加“标题：”、引号或句号`);
        titles.give(request, title);
        return JSON.stringify({ ok: true, title });
      },
    }),
  ];
}

/** One that is too long is refused: the model shortens it better than a cut does. */
export function sanitizeConversationTitle(written: string): string | undefined {
  const [firstLine = ""] = written.trim().split(/\r?\n/);
  const title = firstLine
    .replace(TITLE_LABEL_PREFIX, "")
    .replace(TITLE_EDGE_DECORATION, "")
    .replace(TITLE_WRAPPING, "$1")
    .replace(TITLE_TRAILING_PUNCTUATION, "")
    .replace(/\s+/g, " ")
    .trim();
  const width = title.replace(/\p{Script=Han}/gu, "xx").length;
  return width >= WIDTHS.least && width <= WIDTHS.most ? title : undefined;
}
