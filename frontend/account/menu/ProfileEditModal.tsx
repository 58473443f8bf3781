/*
 * Shows a form whose nickname and picture are drafts in component state, begun from the settings
 * store. Choosing a picture or resetting changes the drafts alone; submitting the form writes both
 * to the store and closes the dialog. A chosen picture first passes through avatarOf, which crops
 * and shrinks it to a data URL that UserAvatar can preview and the store can keep as a string.
 */
import { Camera } from "lucide-react";
import { useId, useRef, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { Field } from "../../settings/views/providers/Field.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { accountMenuTexts } from "../../shell/i18n/texts/accountMenu.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { UserAvatar } from "./UserAvatar.tsx";

const AVATAR_SIZE = 256;

/** Edits nickname and picture, which are kept on this computer only. Nothing is stored before the user presses Save. */
export default function ProfileEditModal({ onClose }: { onClose: () => void }) {
  const { t } = useI18n();
  const texts = useTexts(accountMenuTexts);
  // Read once through getState instead of subscribing: the stored values are needed as the
  // starting point, and a later change in the store does not overwrite what the user is typing.
  const { userNickname, userAvatar, setUserNickname, setUserAvatar } = useSettingsStore.getState();
  const [nickname, setNickname] = useState(userNickname);
  const [avatar, setAvatar] = useState(userAvatar);
  const picker = useRef<HTMLInputElement>(null);
  // Ties the Save button to the form. The footer is handed to the dialog separately, outside the
  // form element, so the button can submit it through this id alone.
  const id = useId();
  // Empties the drafts, not the store, so Cancel still brings back the old profile. The button
  // that calls it disappears once both are empty.
  const reset = () => {
    setNickname("");
    setAvatar("");
  };
  const footer = (
    <>
      {(nickname || avatar) && (
        <Button variant="ghost" className="mr-auto -ml-3.5" onClick={reset}>
          {texts.resetProfile}
        </Button>
      )}
      <Button variant="ghost" onClick={onClose}>
        {t.common.cancel}
      </Button>
      <Button type="submit" form={id}>
        {t.common.save}
      </Button>
    </>
  );
  return (
    <Dialog open onClose={onClose} title={texts.editProfile} footer={footer} className="w-95">
      <form
        id={id}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // A nickname of nothing but spaces is stored as an empty one.
          setUserNickname(nickname.trim());
          setUserAvatar(avatar);
          onClose();
        }}
      >
        <button
          type="button"
          className="group mx-auto mt-1 flex flex-col items-center gap-2 rounded-row text-accent text-list"
          onClick={() => picker.current?.click()}
        >
          <span className="relative">
            <UserAvatar picture={avatar} className="size-16" />
            <span className="absolute inset-0 grid place-items-center rounded-full bg-[#0007] text-[#fff] opacity-0 transition-opacity duration-120 group-hover:opacity-100">
              <Camera size={20} />
            </span>
          </span>
          {texts.changeAvatar}
        </button>
        <input
          ref={picker}
          hidden
          type="file"
          accept="image/*"
          onChange={({ target }) => {
            // The list can be empty, for instance after the picker was cancelled; then there is no
            // file and the draft stays.
            const [file] = target.files ?? [];
            // If the chosen file is no picture, the old avatar stays.
            if (file) avatarOf(file).then(setAvatar, () => {});
            // Lets the same file be chosen twice in a row, which would otherwise raise no change
            // event. It has to come after the file was taken from the list, since it empties the
            // list.
            target.value = "";
          }}
        />
        <Field label={texts.nickname} htmlFor={`${id}-nickname`} className="mt-3">
          <Input
            id={`${id}-nickname`}
            autoFocus
            autoComplete="off"
            maxLength={20}
            placeholder={texts.nicknamePlaceholder}
            value={nickname}
            onChange={(event) => setNickname(event.target.value)}
          />
        </Field>
      </form>
    </Dialog>
  );
}

/** The picture's middle as a small square: a whole photo would fill the storage that all settings share. */
async function avatarOf(file: File): Promise<string> {
  // Rejects when the file cannot be decoded as an image; the caller relies on that to keep the old
  // avatar.
  const picture = await createImageBitmap(file);
  // A photo of 4000 by 3000 has a side of 3000 and is cut from x = 500, y = 0, then scaled to 256
  // by 256. One of 100 by 80 becomes 80 by 80: small pictures are cropped but not enlarged.
  const side = Math.min(picture.width, picture.height);
  const size = Math.min(side, AVATAR_SIZE);
  const canvas = Object.assign(document.createElement("canvas"), { width: size, height: size });
  const context = canvas.getContext("2d") as CanvasRenderingContext2D;
  context.imageSmoothingQuality = "high";
  context.drawImage(
    picture,
    (picture.width - side) / 2,
    (picture.height - side) / 2,
    side,
    side,
    0,
    0,
    size,
    size,
  );
  // Frees the decoded pixels at once instead of waiting for garbage collection. The canvas already
  // holds its own copy.
  picture.close();
  return canvas.toDataURL("image/webp", 0.9);
}
