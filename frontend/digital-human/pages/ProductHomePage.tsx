/*
 * Collects what a presentation needs to start: the product's configuration, a demo mode and a new
 * or an existing conversation. The configuration comes from `useProductDetails`, the conversation
 * from the chat store, and the two choices are kept as local state. Everything meets in `enter`,
 * which hands the lot to `enterPresentation`. Before that click, an effect has already begun to
 * load the frame and the product's view. Starting is blocked until the product is configured and,
 * for an old conversation, until there is an active one.
 */
import { Check, History, MessageSquarePlus, Play, Search, Settings2 } from "lucide-react";
import { RadioGroup } from "radix-ui";
import { type ReactNode, useEffect, useState } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { readView } from "../../shell/features/FeatureView.tsx";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { PageHeader } from "../../shell/ui/PageHeader.tsx";
import { SegmentedControl } from "../../shell/ui/SegmentedControl.tsx";
import { enterPresentation, loadFrame } from "../presentation/presentation.ts";
import { isConfigured } from "../products/configFiles.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { DigitalHumanAccountBar } from "./AccountBar.tsx";
import { HistoryDialog } from "./HistoryDialog.tsx";
import { MissingKnowledge } from "./MissingKnowledge.tsx";
import { ProductPicture } from "./ProductPicture.tsx";
import { SpeechKeyField } from "./SpeechKeyField.tsx";
import { useProductDetails } from "./useProductDetails.ts";

/**
 * The optional field without its `undefined`, because the page always has one of the two modes
 * selected.
 */
type DemoMode = NonNullable<DigitalHumanConfig["demoMode"]>;

interface ProductHomePageProps {
  product: DigitalHumanProduct;
  onBack: () => void;
  /**
   * Can be called whether or not the product is configured. Its button is the prominent one until
   * then, and a plain one with an extra "configured" label afterwards.
   */
  onConfigure: () => void;
}

/** The page of one product, from which the user starts the presentation on the big screen. */
export function ProductHomePage({ product, onBack, onConfigure }: ProductHomePageProps) {
  const { common, home } = useTexts(marlunTexts);
  const { obeysEverybody, servesVisitors } = useTexts(digitalHumanTexts);
  // The account's values already lie over those of the local file here, so the check for readiness
  // below also passes if only the account supplies the connection.
  const { name, description, config } = useProductDetails(product);
  // The configuration gives just the starting value, and "free" stands in if it names no mode.
  // Afterwards the user's choice counts, and a later change of `config` does not reset it. The
  // choice goes along with the presentation but is not written to the file here.
  const [demoMode, setDemoMode] = useState<DemoMode>(config.demoMode ?? "free");
  // A plain string of the radio group. The cards below must use exactly these two values, since
  // `onValueChange` casts what it gets without checking it.
  const [session, setSession] = useState<"new" | "history">("new");
  const [isChoosing, setChoosing] = useState(false);
  // Undefined if no conversation is active, or if the index has no entry for the active id. In
  // both cases the history card shows its general hint and the start button is disabled while
  // "history" is selected.
  const active = useChatStore(({ activeConversationId, conversationIndex }) =>
    activeConversationId ? conversationIndex.get(activeConversationId) : undefined,
  );
  // Needs a share code and a display instance id that are more than blanks. With "abc" and " " it
  // is false, because the second is empty once trimmed. The wake word plays no part.
  const isReady = isConfigured(config);

  // Runs again for another product, but not when its configuration changes. A failed load is
  // swallowed, since this is only preparation and must not surface as an unhandled rejection.
  useEffect(() => {
    // Load the code of the presentation now. The browser allows full screen only right after a click, so nothing may
    // have to be loaded then.
    for (const reading of [readView(loadFrame), readView(product.MainView)]) reading.catch(() => {});
  }, [product]);

  // Without an id the first task of the presentation begins a new conversation. `HistoryDialog`
  // gets this same function as `onChoose`, so a call from there starts the presentation at once,
  // without the start button.
  const enter = (conversationId?: string) => {
    // Not awaited on purpose: `enterPresentation` has to run within the same click, and waiting
    // for the switch first could cost the permission for full screen.
    if (conversationId) void useChatStore.getState().switchConversation(conversationId);
    // `demoMode` comes after the spread, so the choice made on this page replaces the one in the
    // configuration.
    void enterPresentation({ product, config: { ...config, demoMode }, conversationId });
  };

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader title={name} description={description} back={{ label: common.backToSelection, onBack }} />
      <div className="overlay-scroll flex min-h-0 max-w-190 flex-col gap-5 px-5 pb-5 *:shrink-0">
        <DigitalHumanAccountBar />
        <ProductPicture product={product} className="h-[min(232px,26vh)] w-full rounded-sheet" />
        <RadioGroup.Root
          aria-label={home.sessionMode}
          value={session}
          onValueChange={(value) => setSession(value as typeof session)}
          className="grid grid-cols-2 gap-3"
        >
          <SessionCard
            value="new"
            icon={<MessageSquarePlus size={18} />}
            title={home.newSession}
            hint={home.newSessionDesc}
          />
          <SessionCard
            value="history"
            icon={<History size={18} />}
            title={home.useHistory}
            hint={
              active ? format(home.useHistorySelected, { title: displayTitle(active) }) : home.useHistoryDesc
            }
          />
        </RadioGroup.Root>
        {product.id === "knowledgeBase" && <DemoModeChoice value={demoMode} onChange={setDemoMode} />}
        {product.id === "knowledgeBase" ? (
          <MissingKnowledge />
        ) : (
          <p className="text-list text-secondary">
            {product.id === "velmo" ? servesVisitors : obeysEverybody}
          </p>
        )}
        <SpeechKeyField />
      </div>
      <footer className="mx-5 max-w-180 shrink-0 space-y-3 border-border border-t pt-4 pb-5">
        {!isReady && <p className="text-list text-warning">{home.notConfigured}</p>}
        <div className="flex flex-wrap gap-2.5">
          <Button
            className="h-10 px-5 text-body"
            disabled={!isReady || (session === "history" && !active)}
            onClick={() => enter(session === "history" ? active?.id : undefined)}
          >
            <Play size={16} />
            {home.enter}
          </Button>
          {session === "history" && (
            <Button variant="outline" className="h-10" disabled={!isReady} onClick={() => setChoosing(true)}>
              <Search size={15} />
              {home.historyTitle}
            </Button>
          )}
          <Button variant={isReady ? "ghost" : "default"} className="h-10" onClick={onConfigure}>
            <Settings2 size={15} />
            {home.configure}
            {isReady && <span className="text-muted">{home.configured}</span>}
          </Button>
        </div>
      </footer>
      <HistoryDialog open={isChoosing} onClose={() => setChoosing(false)} onChoose={enter} />
    </div>
  );
}

interface SessionCardProps {
  /**
   * What the radio group reports when this card is selected: "new" or "history".
   */
  value: string;
  icon: ReactNode;
  title: string;
  hint: string;
}

/**
 * Has to be rendered inside `RadioGroup.Root`, from which the item learns whether it is selected.
 * Radix then sets `aria-checked`, which colours the card, and renders the indicator with the tick
 * just for the selected one.
 */
function SessionCard({ value, icon, title, hint }: SessionCardProps) {
  return (
    <RadioGroup.Item
      value={value}
      className="flex min-w-0 items-start gap-3 rounded-card border border-border bg-card p-4 text-left transition-colors duration-120 hover:border-border-strong aria-checked:border-accent aria-checked:bg-accent-soft"
    >
      <span className="mt-0.5 text-accent">{icon}</span>
      <span className="min-w-0 flex-1">
        <span className="block font-medium text-body">{title}</span>
        <span className="line-clamp-2 break-words text-list text-secondary">{hint}</span>
      </span>
      <RadioGroup.Indicator className="text-accent">
        <Check size={16} />
      </RadioGroup.Indicator>
    </RadioGroup.Item>
  );
}

/**
 * Holds no state of its own: the page keeps the mode, and the hint beside the switch follows
 * `value`. The page renders it for "knowledgeBase" alone.
 */
function DemoModeChoice({ value, onChange }: { value: DemoMode; onChange: (value: DemoMode) => void }) {
  const { demoMode } = useTexts(digitalHumanTexts);
  return (
    <div className="flex items-center gap-3">
      <SegmentedControl
        label={demoMode.label}
        value={value}
        onChange={onChange}
        options={[
          { value: "free", label: demoMode.free },
          { value: "limited", label: demoMode.limited },
        ]}
      />
      <p className="text-list text-muted">{value === "free" ? demoMode.freeHint : demoMode.limitedHint}</p>
    </div>
  );
}
