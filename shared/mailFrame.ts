/** The page that shows a mail's HTML. It needs no token, and none of the mail's own scripts runs there. */
export const MAIL_FRAME_PATH = "/mail/frame";

export interface MessageToMailFrame {
  html: string;
  /** The font for text to which the mail itself gives none. */
  fontFamily: string;
}

export type MessageFromMailFrame = { type: "tavo-mail-link"; url: string } | { type: "tavo-mail-escape" };
