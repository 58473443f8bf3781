import { isImageAvatar, resolveAgentAvatar } from "../../../messages/subagents/agentAvatars.ts";
import { format, getI18n } from "../../../shell/i18n/language.ts";

/** SVG content for a view box of 24 by 24. */
const chipIcons = {
  skill: '<path d="M4 14 14 3l-2 8h8L10 21l2-7z"/>',
  mail: '<rect x="2" y="4" width="20" height="16" rx="2"/><path d="m22 7-10 6L2 7"/>',
  document: '<path d="M6 2h8l6 6v12a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2z"/><path d="M14 2v6h6"/>',
  folder: '<path d="M4 20a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2h5l3 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2z"/>',
  bot: '<rect x="4" y="8" width="16" height="12" rx="2"/><path d="M12 8V4H8M9 13v2M15 13v2"/>',
  remove: '<path d="M18 6 6 18M6 6l12 12"/>',
};

interface ChipOptions {
  /** Data attributes from which the editor knows what the chip refers to. */
  data: Record<string, string>;
  icon: keyof typeof chipIcons;
  /** The avatar of an expert, shown in place of the icon. */
  avatar?: string;
  label: string;
}

/** Makes the chips: small boxes in the editor's text that stand for a mail, a page, a skill or an expert. */
class ComposerReferenceChipFactory {
  create({ data, icon, avatar, label }: ChipOptions): HTMLElement {
    const texts = getI18n().chatExtras.composer;
    const chip = document.createElement("span");
    chip.contentEditable = "false";
    chip.className = "reference-chip";
    Object.assign(chip.dataset, data, { referenceChip: "true" });

    const remove = document.createElement("button");
    remove.type = "button";
    remove.tabIndex = -1;
    remove.title = texts.chipDeleteTitle;
    remove.ariaLabel = format(texts.chipDeleteAria, { label });
    remove.dataset.chipDelete = "true";
    remove.append(createChipSvg(chipIcons.remove));

    const name = document.createElement("span");
    name.textContent = label;
    chip.append(avatar ? createAvatar(avatar) : createChipSvg(chipIcons[icon]), remove, name);
    return chip;
  }
}

export const composerReferenceChipFactory = new ComposerReferenceChipFactory();

function createAvatar(avatar: string): HTMLElement {
  const element = isImageAvatar(avatar)
    ? Object.assign(new Image(), { src: resolveAgentAvatar(avatar), alt: "" })
    : Object.assign(document.createElement("i"), { textContent: avatar });
  element.className = "size-3 shrink-0 rounded-full object-cover text-[10px] not-italic leading-3";
  return element;
}

function createChipSvg(paths: string): SVGSVGElement {
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  svg.setAttribute("viewBox", "0 0 24 24");
  svg.innerHTML = paths;
  return svg;
}
