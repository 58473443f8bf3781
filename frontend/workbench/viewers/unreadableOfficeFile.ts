import { getTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";

/** The first bytes of Office files from before 2007, and of every Office file with a password. */
const OLD_CONTAINER = [0xd0, 0xcf, 0x11, 0xe0];
const ENCRYPTED_STREAM = [..."EncryptedPackage"].join("\0");

/** Why a file that should be a Word document or a presentation cannot be drawn. */
export function reasonUnreadable(bytes: Uint8Array): string {
  const { notices } = getTexts(panelTexts);
  if (!OLD_CONTAINER.every((byte, place) => bytes[place] === byte)) return notices.damaged;
  return new TextDecoder("latin1").decode(bytes).includes(ENCRYPTED_STREAM)
    ? notices.protected
    : notices.oldFormat;
}
