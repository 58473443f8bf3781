import type { MessageStructureObject } from "imapflow";

/** The headers above a body, and above each of its parts. */
const HEAD_BYTES = 128 * 1024;
const PART_HEAD_BYTES = 2048;

/** The parts of a body in their order; an attached message is one of them. */
function partsOf(structure: MessageStructureObject | undefined): MessageStructureObject[] {
  if (!structure?.type.startsWith("multipart/")) return structure ? [structure] : [];
  return (structure.childNodes ?? []).flatMap(partsOf);
}

function isAttachment({ disposition }: MessageStructureObject): boolean {
  return disposition?.toLowerCase() === "attachment";
}

/** All but the words, inline pictures included. */
export function attachedParts(structure: MessageStructureObject | undefined): MessageStructureObject[] {
  return partsOf(structure).filter((part) => isAttachment(part) || !/^text\/(plain|html)$/.test(part.type));
}

/** Apple's mail programs call a quotation "inline", and older ones nothing at all: its name tells. */
export function hasAttachments(structure: MessageStructureObject | undefined): boolean {
  return partsOf(structure).some((part) => {
    const name = part.dispositionParameters?.filename || part.parameters?.name;
    return isAttachment(part) || Boolean(name && part.type.startsWith("application/"));
  });
}

/** How far the words of a message reach, the pictures among them, and files in files. Behind that are only files. */
export function shownLength(structure: MessageStructureObject | undefined): number {
  // Few servers can't tell.
  if (!structure) return Infinity;
  let length = HEAD_BYTES;
  let shown = length;
  for (const part of partsOf(structure)) {
    const { type, size = 0, id } = part;
    // Some servers only guess the sizes.
    length += Math.ceil(size * 1.1) + PART_HEAD_BYTES;
    const isShown = /^(text|message)\//.test(type) || (type.startsWith("image/") && id);
    if ((isShown && !isAttachment(part)) || type.endsWith("ms-tnef")) shown = length;
  }
  return shown;
}
