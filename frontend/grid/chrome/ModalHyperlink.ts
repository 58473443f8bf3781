/*
 * Asks for a link's address and tooltip, and reports the result as a "hyperlink" action. `open`
 * fills the fields and shows the dialog; saving sends a link, and removing sends `undefined` in
 * its place.
 */
import type { Actions } from "../actions.ts";
import type { Hyperlink } from "../sheetRecord.ts";
import { t } from "../texts/locale.ts";
import { FormField, formRow, Modal } from "./forms.ts";

export class ModalHyperlink {
  readonly modal: Modal;
  readonly #address = new FormField(t("hyperlink.address"), "https://example.com", { required: true });
  readonly #tooltip = new FormField(t("hyperlink.tooltip"), "", { required: false });

  constructor({ report }: Actions) {
    const [address, tooltip] = [this.#address, this.#tooltip];
    this.modal = new Modal({
      title: t("contextmenu.hyperlink"),
      rows: [formRow(t("hyperlink.address"), address.el), formRow(t("hyperlink.tooltip"), tooltip.el)],
      fields: [address],
      // An empty tooltip spreads as "", which adds no key, so the link then has no `tooltip` at
      // all.
      save: () =>
        report({
          type: "hyperlink",
          link: { link: address.value, ...(tooltip.value && { tooltip: tooltip.value }) },
        }),
      remove: () => report({ type: "hyperlink", link: undefined }),
    });
  }

  open(link: Hyperlink | undefined): void {
    // Both fields are set even without a link, or the texts of the previous cell would still stand
    // there.
    this.#address.value = link?.link ?? "";
    this.#tooltip.value = link?.tooltip ?? "";
    this.modal.show();
  }
}
