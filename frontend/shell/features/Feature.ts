import type { LucideIcon } from "lucide-react";
import type { ComponentType } from "react";
import type { ChatToolCall, ToolNoticeCard } from "../../../shared/conversation.ts";
import type { TextTable } from "../i18n/tables.ts";

/** What one part of the program adds to the window. Whatever draws is named by a loader, so the record is light. */
export interface Feature {
  views?: MainView[];
  settingsTabs?: SettingsTab[];
  /** Mounted at the root for the page's whole life. Keep them small: each reads its dialogs when they open. */
  dialogs?: ViewLoader[];
  /** Controls beside the composer's send button. */
  composerTools?: ComposerTool[];
  /** Controls at the left of the sidebar's foot. */
  sidebarFootTools?: ViewLoader[];
  /** Called within the click when the user clicks the program's name in the sidebar five times in two seconds. */
  onBrandClicks?: () => void;
  /** Pills beside the program's name in the sidebar. One marked `data-brand-badge` takes the version's room. */
  brandBadges?: ViewLoader[];
  /** Stands before the title of a conversation from a chat platform. */
  platformBadge?: ViewLoader<{ platform: string }>;
  /** Below the version in the settings. */
  aboutPanels?: ViewLoader[];
  /** Cards above the user's own providers in the settings. */
  modelServiceCards?: ViewLoader[];
  sidePanel?: SidePanel;
  linkOpeners?: LinkOpener[];
  filePreview?: FilePreview;
  /** What draws the card that a tool has asked for below its turn's answer, by the card's type. */
  cards?: Partial<Record<ToolNoticeCard["type"], ViewLoader<NoticeCardProps>>>;
  fences?: FenceView[];
  start?: StartupTask | StartupTask[];
}

/** An `import()` of a module whose default export draws. */
export type ViewLoader<Props extends object = object> = () => Promise<{ default: ComponentType<Props> }>;

/** A screen that takes the chat's place on the sheet, with its entry in the sidebar. */
export interface MainView {
  /** The `viewMode` of the settings that shows it. */
  mode: string;
  icon: LucideIcon;
  label: (t: TextTable) => string;
  /** Whether this edition and installation have it; without the function all do. */
  isOffered?: () => boolean;
  /** Whether the view works with the open conversation, which then stays marked in the sidebar. */
  showsConversation?: boolean;
  load: ViewLoader;
}

/**
 * Stands beside the chat, and chooses its own width. One whose root has `data-covers-chat` lies over the chat
 * instead. While it is closed the top bar has its button.
 */
export interface SidePanel {
  icon: LucideIcon;
  label: (t: TextTable) => string;
  /** While it is starting, the place of its button is kept. */
  useState: () => "open" | "closed" | "starting" | "unavailable";
  open: () => unknown;
  hide: () => unknown;
  /** The tabs that it has for a conversation, in order. */
  tabIdsOf: (conversationId: string) => string[];
  load: ViewLoader;
}

/** Is asked about the target of every link in a Markdown text; for one of its own it gives what opens it. */
export type LinkOpener = (target: string) => (() => void) | undefined;

/**
 * Gives what shows a file of the chat beside it, by its path or, for a picture that is none, by its data address.
 * Nothing where the page has no room of that kind.
 */
export type FilePreview = () => ((path: string) => void) | undefined;

export interface ComposerTool {
  /** Whether this installation has it; without the function all do. */
  isOffered?: () => boolean;
  load: ViewLoader<ComposerToolProps>;
}

export interface ComposerToolProps {
  /** Puts text in where the caret is. */
  onResult: (text: string) => void;
  /** Called at first and with each change: while the tool is at work it gets more room. */
  onActiveChange: (active: boolean) => void;
}

export interface SettingsTab {
  /** What `openSystemSettings` is given to show it. */
  id: string;
  /** Tabs stand in the order of these numbers, whichever feature brings them. */
  rank: number;
  icon: LucideIcon;
  label: (t: TextTable) => string;
  load: ViewLoader;
}

export interface NoticeCardProps {
  conversationId: string;
  /** The id of the message that made the call. */
  messageId: string;
  toolCallId: string;
  card: ToolNoticeCard;
  /** What the user has done with the card; it is saved with the conversation. */
  settledAction: ChatToolCall["noticeCardAction"];
}

/** Draws the fenced blocks of one language in a Markdown text, in the place of their code. */
export interface FenceView {
  /** The word behind the fence, exactly. */
  language: string;
  /** Without it the block stays code until the text is complete. */
  supportsStreamingPreview?: boolean;
  load: ViewLoader<FenceProps>;
}

export interface FenceProps {
  code: string;
  streaming: boolean;
}

export type Stop = () => void;

/** Starts something that lives as long as the page, and returns what ends it. */
export type StartupTask = () => Stop | undefined | Promise<Stop | undefined>;
