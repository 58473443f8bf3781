import type { Attachment } from "mailparser";

/** The most characters that a mail's pictures may take in its HTML. The page needs a second for every few million. */
const MAX_PICTURES_LENGTH = 2_000_000;
/** Larger pictures are shrunk. A phone's photo has several megabytes, but is shown only as wide as the mail. */
const LARGE_BYTES = 150_000;
const SHOWN_PIXELS = 1000;
const SECONDS_TO_DRAW = 10;

/** A link in the HTML to a picture that is attached to the same mail. */
const PICTURE_LINK = /\bcid:([^'"\s>)]{1,256})/g;

/** The Content-IDs of the attached pictures that the HTML shows. */
export function shownPictures(html: string): Set<string> {
  return new Set(Array.from(html.matchAll(PICTURE_LINK), ([, id]) => `<${id}>`));
}

/** Puts the attached pictures into the HTML itself. Large ones are shrunk to the size at which they are shown. */
export async function withPictures(html: string, attachments: Attachment[]): Promise<string> {
  const addresses = new Map<string, string>();
  let room = MAX_PICTURES_LENGTH;
  for (const contentId of shownPictures(html)) {
    const part = attachments.find(({ cid }) => `<${cid}>` === contentId);
    if (!part || !/^image\/\w+$/i.test(part.contentType)) continue;
    const { contentType, content } = part.size > LARGE_BYTES ? await shrunk(part) : part;
    const address = `data:${contentType};base64,${content.toString("base64")}`;
    if (address.length > room) continue;
    room -= address.length;
    addresses.set(contentId, address);
  }
  return html.replace(PICTURE_LINK, (link, id: string) => addresses.get(`<${id}>`) ?? link);
}

async function shrunk(part: Attachment): Promise<Pick<Attachment, "contentType" | "content">> {
  try {
    // Imported within `try`, because `sharp` cannot run on very old processors.
    const { default: sharp } = await import("sharp");
    const content = await sharp(part.content, { failOn: "none" })
      .timeout({ seconds: SECONDS_TO_DRAW })
      .autoOrient()
      .resize(SHOWN_PIXELS, SHOWN_PIXELS, { fit: "inside", withoutEnlargement: true })
      .flatten({ background: "white" })
      .jpeg({ quality: 70 })
      .toBuffer();
    return { contentType: "image/jpeg", content };
  } catch {
    return part;
  }
}
