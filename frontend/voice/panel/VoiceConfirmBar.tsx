/*
 * Shows a recognised text with buttons to cancel, to try again and to send. It holds no state:
 * each click calls a callback from the props, and the bar stays until its parent stops rendering
 * it.
 */
import { RotateCw, Send, X } from "lucide-react";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../shell/ui/Button.tsx";

interface VoiceConfirmBarProps {
  /**
   * Cannot be edited here; a long text scrolls inside its limited height.
   */
  text: string;
  /**
   * Gets no text, so the parent must know what it sends. Like the other two callbacks it is given
   * directly to onClick, so a function with an optional parameter should be wrapped first.
   */
  onSend: () => void;
  onRetry: () => void;
  onCancel: () => void;
}

/** Shows what was recognised, which is sent only once the user confirms it. */
export function VoiceConfirmBar({ text, onSend, onRetry, onCancel }: VoiceConfirmBarProps) {
  const { confirm } = useTexts(compactPanelTexts);
  return (
    <section
      aria-label={confirm.heardYou}
      className="voice-enter flex w-full max-w-220 items-center gap-3 rounded-[20px] border border-border-strong bg-card py-3 pr-3 pl-5 shadow-menu"
    >
      <p className="min-w-0 flex-1">
        <span className="block text-list text-muted">{confirm.heardYou}</span>
        <span className="overlay-scroll block max-h-32 text-[20px] leading-8">{text}</span>
      </p>
      <Button
        variant="ghost"
        size="icon"
        className="size-11"
        aria-label={confirm.cancel}
        title={confirm.cancelHint}
        onClick={onCancel}
      >
        <X size={20} />
      </Button>
      <Button variant="outline" className="h-11 px-4 text-h3" onClick={onRetry}>
        <RotateCw size={16} />
        {confirm.retry}
      </Button>
      <Button className="h-11 px-5 text-h3" onClick={onSend}>
        <Send size={16} />
        {confirm.send}
      </Button>
    </section>
  );
}
