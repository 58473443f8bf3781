import type { LucideIcon } from "lucide-react";
import type { ComponentType } from "react";
import type { ChatToolCall, ToolNoticeCard } from "../../../shared/conversation.ts";
import type { TextTable } from "../i18n/tables.ts";

/**
 * Everything that one part of the program adds to the window. Views are given as loader functions, so that the start
 * does not have to read their code.
 */
export interface Feature {
  views?: MainView[];
  settingsTabs?: SettingsTab[];
  /**
   * Components mounted beside the main view for the page's whole life. Keep them small: the code of a dialog should be
   * read only when it opens.
   */
  dialogs?: ViewLoader[];
  /** Controls beside the composer's send button. */
  composerTools?: ComposerTool[];
  /** Controls at the left of the sidebar's foot. */
  sidebarFootTools?: ViewLoader[];
  /**
   * Called when the user clicks the program's name in the sidebar five times within two seconds. It runs inside the
   * last click's event handler, so it may switch to full screen.
   */
  onBrandClicks?: () => void;
  /** Badges beside the program's name in the sidebar. One with `data-brand-badge` hides the version number. */
  brandBadges?: ViewLoader[];
  /** A small mark before the title of a conversation that comes from a chat platform. */
  platformBadge?: ViewLoader<{ platform: string }>;
  /** Shown below the program's version in the settings. */
  aboutPanels?: ViewLoader[];
  /** Cards above the user's own providers in the settings. */
  modelServiceCards?: ViewLoader[];
  sidePanel?: SidePanel;
  linkOpeners?: LinkOpener[];
  filePreview?: FilePreview;
  /** Components for the cards that tools can show below an answer, by the card's type. */
  cards?: Partial<Record<ToolNoticeCard["type"], ViewLoader<NoticeCardProps>>>;
  fences?: FenceView[];
  start?: StartupTask | StartupTask[];
}

/** A function that imports a module whose default export is a component. */
export type ViewLoader<Props extends object = object> = () => Promise<{ default: ComponentType<Props> }>;

/** A main view, shown in place of the chat, with an entry in the sidebar. */
export interface MainView {
  /** The view is shown while `viewMode` in the settings store has this value. */
  mode: string;
  icon: LucideIcon;
  label: (t: TextTable) => string;
  /** Whether this edition and installation have the view. Without this function they all do. */
  isOffered?: () => boolean;
  /** Whether the view works with the open conversation, which then stays marked in the sidebar. */
  showsConversation?: boolean;
  load: ViewLoader;
}

/**
 * A panel beside the chat, which sets its own width. If its root element has `data-covers-chat`, it covers the chat
 * instead. While the panel is closed, the top bar has a button that opens it.
 */
export interface SidePanel {
  icon: LucideIcon;
  label: (t: TextTable) => string;
  /** While the panel is "starting", the top bar leaves room for its button. */
  useState: () => "open" | "closed" | "starting" | "unavailable";
  open: () => unknown;
  hide: () => unknown;
  /** The ids of the panel's tabs for a conversation, in order. */
  tabIdsOf: (conversationId: string) => string[];
  load: ViewLoader;
}

/** Called with the target of each link in a Markdown text. Returns what opens it, if it is one of this feature's. */
export type LinkOpener = (target: string) => (() => void) | undefined;

/**
 * Returns the function that shows a file in the panel beside the chat; undefined where the page has no such panel. It
 * takes a path or, for a picture that is not a file, its data URL.
 */
export type FilePreview = () => ((path: string) => void) | undefined;

export interface ComposerTool {
  /** Whether this installation has the tool. Without this function all do. */
  isOffered?: () => boolean;
  load: ViewLoader<ComposerToolProps>;
}

export interface ComposerToolProps {
  /** Inserts text at the caret. */
  onResult: (text: string) => void;
  /** Called once at first and then with each change. While the tool is active, the composer gives it more room. */
  onActiveChange: (active: boolean) => void;
}

export interface SettingsTab {
  /** The name by which `openSystemSettings` opens this tab. */
  id: string;
  /** Tabs are sorted by this number, across all features. */
  rank: number;
  icon: LucideIcon;
  label: (t: TextTable) => string;
  load: ViewLoader;
}

export interface NoticeCardProps {
  conversationId: string;
  /** The id of the message with the tool call for which the chat shows this card. */
  messageId: string;
  toolCallId: string;
  card: ToolNoticeCard;
  /** What the user has done with the card; it is saved with the conversation. */
  settledAction: ChatToolCall["noticeCardAction"];
}

/** Draws fenced code blocks of one language in Markdown texts, for instance as a diagram instead of code. */
export interface FenceView {
  /** The word after the opening fence, compared exactly. */
  language: string;
  /** Whether the view can draw a block before the text is complete. Otherwise the block is shown as code until then. */
  supportsStreamingPreview?: boolean;
  load: ViewLoader<FenceProps>;
}

export interface FenceProps {
  code: string;
  streaming: boolean;
}

export type Stop = () => void;

/** Starts something that runs as long as the page lives. Returns the function that ends it. */
export type StartupTask = () => Stop | undefined | Promise<Stop | undefined>;
