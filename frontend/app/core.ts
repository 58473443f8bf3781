import { keepDrafts } from "../chat/composer/drafts/keptDrafts.ts";
import { stayInConversation } from "../chat/openConversation.ts";
import { askBeforeLeaving } from "../chat/unfinishedWork.ts";
import { conversations } from "../conversations/feature.ts";
import { drawnBlocks } from "../messages/drawn/feature.ts";
import { preloadMarkdown } from "../messages/markdown/MarkdownRenderer.tsx";
import { readSettingsTabs, settings } from "../settings/feature.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { reportFileDrags } from "../shell/fileDrag.ts";
import { loadLateViews } from "../shell/ui/lateView.tsx";

/** What the chat cannot do without. It starts in this order, and the splash screen stays until all has started. */
export const core: Record<string, Feature> = {
  settings,
  "file drags": { start: reportFileDrags },
  conversations,
  "open conversation": { start: stayInConversation },
  drafts: { start: keepDrafts },
  "unfinished work": { start: askBeforeLeaving },
  "late views": { start: readLateViews },
  markdown: { start: preloadMarkdown },
  "drawn blocks": drawnBlocks,
};

async function readLateViews(): Promise<undefined> {
  await Promise.all([loadLateViews(), readSettingsTabs()]);
}
