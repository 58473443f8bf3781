/*
 * Draws a switch whose state is derived from the shared microphone store, so it also follows
 * changes made elsewhere. It renders nothing where the avatar cannot hear.
 */
import { Ear, EarOff } from "lucide-react";
import { useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { questionScreenTexts } from "../../../shell/i18n/texts/questionScreen.ts";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";
import { useMicrophone } from "../../avatar/microphone.ts";
import { useCanHear } from "../../avatar/useCanHear.ts";

/** The switch with which a visitor turns the avatar's listening on and off. */
export function ListeningSwitch({ avatar }: { avatar: MarlunInstance }) {
  const texts = useTexts(questionScreenTexts);
  const { chat } = useTexts(marlunTexts);
  const { phase, isPaused } = useMicrophone();
  // A microphone that is still opening already counts as on, so a click during that time pauses
  // it.
  const isHearing = phase !== "closed" && !isPaused;
  const canHear = useCanHear();
  if (!canHear) return null;
  const toggle = () => {
    // `isHearing` is the state before the click and so becomes the new pause flag. Switching on
    // clears the flag first and then asks the avatar to listen, because a closed microphone needs
    // more than the cleared flag.
    useMicrophone.setState({ isPaused: isHearing });
    if (!isHearing) avatar.listen();
  };
  const Icon = isHearing ? Ear : EarOff;
  return (
    <button
      type="button"
      role="switch"
      aria-checked={isHearing}
      onClick={toggle}
      className={`pointer-events-auto flex h-16 w-full items-center justify-center gap-3 rounded-[16px] border text-[24px] ${isHearing ? "border-accent bg-accent-soft text-accent" : "border-border bg-sunken hover:bg-hover"}`}
    >
      <Icon size={26} />
      {!isHearing ? texts.notListening : phase === "opening" ? chat.voiceOpening : texts.listening}
    </button>
  );
}
