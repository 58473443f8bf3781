/*
 * Shows the latest photo that the avatar reports, mirrored, in a round frame whose border and dot
 * tell whether somebody is speaking. The photo stays in state when isActive changes, so only the
 * decoration switches.
 */
import { useEffect, useState } from "react";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";

/** A picture of the person who is speaking, as soon as the avatar's camera has taken one. */
export function CameraAvatar({ avatar, isActive }: { avatar: MarlunInstance; isActive: boolean }) {
  const { camera: texts } = useTexts(warroomTexts);
  const [photo, setPhoto] = useState("");
  // What onSpeakerPhoto returns becomes the cleanup of the effect, which React runs before
  // subscribing to another avatar and on unmounting.
  useEffect(() => avatar.onSpeakerPhoto(setPhoto), [avatar]);
  // An img with an empty src would look broken, so nothing is drawn before the first photo.
  if (!photo) return null;
  return (
    <div
      title={texts.title}
      className={`absolute top-6 left-6 size-40 rounded-full border-[3px] ${isActive ? "border-accent" : "border-border-strong"}`}
    >
      <img src={photo} alt={texts.speaker} className="size-full -scale-x-100 rounded-full object-cover" />
      <span
        className={`absolute right-[6%] bottom-[6%] size-6 rounded-full bg-success ${isActive ? "animate-pulse" : "opacity-60"}`}
      />
    </div>
  );
}
