/*
 * Builds a list of shortcuts that pair a label and an icon with ready-made prompts. The edition
 * picks one of two icon maps, and the keys of that map then select the label and the tasks from
 * the current texts. Those texts are read at each call, so a list built before a change of
 * language keeps its old wording.
 */
import {
  CalendarCheck,
  ChartColumn,
  FileSearch,
  FileText,
  HandCoins,
  type LucideIcon,
  MailPlus,
  MessageCircleReply,
  MessagesSquare,
  NotebookPen,
  Presentation,
  Sheet,
  UserSearch,
} from "lucide-react";
import { getI18n } from "../../shell/i18n/language.ts";
import { productEdition } from "../../shell/productEdition.ts";

interface QuickTask {
  title: string;
  prompt: string;
}

interface QuickAction {
  key: string;
  label: string;
  Icon: LucideIcon;
  tasks: readonly QuickTask[];
}

const tradeIcons = {
  findBuyers: UserSearch,
  customsData: ChartColumn,
  coldEmail: MailPlus,
  followUp: MessagesSquare,
  quoteReply: HandCoins,
  exhibition: Presentation,
};
const domesticIcons = {
  meeting: NotebookPen,
  report: FileText,
  spreadsheet: Sheet,
  customerReply: MessageCircleReply,
  plan: CalendarCheck,
  contract: FileSearch,
};

/** What the welcome page of this edition offers, in the current language. */
export function quickActions(): QuickAction[] {
  const { chat, chatExtras } = getI18n();
  const { domesticActionLabels, tasks } = chatExtras.quickBusiness;
  // The icon map decides which actions exist and in what order; a key without a label or tasks
  // fails type checking.
  const actionsOf = <Key extends keyof typeof tasks>(
    icons: Record<Key, LucideIcon>,
    labels: Record<Key, string>,
  ) =>
    (Object.keys(icons) as Key[]).map((key) => ({
      key,
      label: labels[key],
      Icon: icons[key],
      tasks: tasks[key],
    }));
  return productEdition.isDomestic
    ? actionsOf(domesticIcons, domesticActionLabels)
    : actionsOf(tradeIcons, chat.tradeQuickActions);
}
