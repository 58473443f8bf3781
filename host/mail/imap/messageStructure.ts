import type { MessageStructureObject } from "imapflow";

/** How much room the headers of a message may take; `PART_HEAD_BYTES` is for the headers of each part. */
const HEAD_BYTES = 128 * 1024;
const PART_HEAD_BYTES = 2048;

/** The parts of a message in their order. An attached message counts as one part. */
function partsOf(structure: MessageStructureObject | undefined): MessageStructureObject[] {
  if (!structure?.type.startsWith("multipart/")) return structure ? [structure] : [];
  return (structure.childNodes ?? []).flatMap(partsOf);
}

function isAttachment({ disposition }: MessageStructureObject): boolean {
  return disposition?.toLowerCase() === "attachment";
}

/** All parts but the text and the HTML. Inline pictures are included. */
export function attachedParts(structure: MessageStructureObject | undefined): MessageStructureObject[] {
  return partsOf(structure).filter((part) => isAttachment(part) || !/^text\/(plain|html)$/.test(part.type));
}

/**
 * Apple's mail programs call attached files and photos "inline", older ones nothing, so any named one counts. A picture
 * with a Content-ID, or beside the HTML in a "related" part, belongs to the HTML: mostly it is a logo.
 */
export function hasAttachments(structure: MessageStructureObject | undefined, container = ""): boolean {
  if (!structure) return false;
  const { type, id, childNodes = [], dispositionParameters, parameters } = structure;
  if (type.startsWith("multipart/")) return childNodes.some((part) => hasAttachments(part, type));
  const isFile = /^(application|audio|video)\//.test(type);
  const isPhoto = type.startsWith("image/") && !id && container !== "multipart/related";
  const name = dispositionParameters?.filename || parameters?.name;
  return isAttachment(structure) || Boolean(name && (isFile || isPhoto));
}

/**
 * How far to read a message to get all that is shown: its text, its pictures, and the list of files in a `winmail.dat`.
 * After that there are only attachments.
 */
export function shownLength(structure: MessageStructureObject | undefined): number {
  // A few servers don't report the structure, so the whole message is read.
  if (!structure) return Infinity;
  let length = HEAD_BYTES;
  let shown = length;
  for (const part of partsOf(structure)) {
    const { type, size = 0, id } = part;
    // Some servers only estimate the sizes, so a tenth is added.
    length += Math.ceil(size * 1.1) + PART_HEAD_BYTES;
    const isShown = /^(text|message)\//.test(type) || (type.startsWith("image/") && id);
    if ((isShown && !isAttachment(part)) || type.endsWith("ms-tnef")) shown = length;
  }
  return shown;
}
