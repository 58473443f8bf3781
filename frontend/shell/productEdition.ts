import type { RuntimeConfiguration } from "../../shared/bridge.ts";
import { getI18n } from "./i18n/language.ts";

/** How the screens of the product's editions differ. Texts are getters, so that they follow the user's language. */
export interface EditionExperience {
  readonly edition: RuntimeConfiguration["businessEdition"];
  readonly isDomestic: boolean;
  readonly navigation: {
    experts: string;
    knowledgeBase: string;
    communication: string;
    showCustomerManagement: boolean;
  };
  readonly welcome: { title: string; highlight: string; subtitle: string; placeholder: string };
  allowsBundledSkill(skillName: string): boolean;
}

/** The full product, for people who sell goods abroad. */
class ForeignTradeExperience implements EditionExperience {
  readonly edition = "foreign_trade";
  readonly isDomestic = false;

  get navigation() {
    const { toolbox, sidebar } = getI18n();
    return {
      experts: toolbox.agents,
      knowledgeBase: sidebar.knowledgeBase,
      communication: sidebar.mail,
      showCustomerManagement: true,
    };
  }

  get welcome() {
    const { chat } = getI18n();
    return {
      title: chat.welcomeTitle,
      highlight: chat.welcomeTitleHighlight,
      subtitle: "",
      placeholder: chat.welcomePlaceholder,
    };
  }

  allowsBundledSkill(): boolean {
    return true;
  }
}

/** Office work inside a company, without the foreign-trade data, lead management and mail. */
class DomesticTradeExperience implements EditionExperience {
  readonly edition = "domestic_trade";
  readonly isDomestic = true;
  readonly #blockedBundledSkills = new Set(["tavo-crm", "one-click-outreach", "jov-mail"]);

  get navigation() {
    const { product } = getI18n().runtime;
    return {
      experts: product.navExpertsDomestic,
      knowledgeBase: product.navKnowledgeBaseDomestic,
      communication: product.navCommunicationDomestic,
      showCustomerManagement: false,
    };
  }

  get welcome() {
    const { chat, runtime } = getI18n();
    return {
      title: runtime.product.welcomeTitleDomestic,
      highlight: chat.welcomeTitleHighlight,
      subtitle: runtime.product.welcomeSubtitleDomestic,
      placeholder: runtime.product.welcomePlaceholderDomestic,
    };
  }

  allowsBundledSkill(skillName: string): boolean {
    return !this.#blockedBundledSkills.has(skillName.trim().toLowerCase());
  }
}

/** The edition of this installation. Read it at each use: the host's configuration replaces it when it arrives. */
export let productEdition: EditionExperience = new ForeignTradeExperience();

export function initializeProductEdition(edition: string | undefined): EditionExperience {
  if (edition) {
    productEdition =
      edition === "domestic_trade" ? new DomesticTradeExperience() : new ForeignTradeExperience();
  }
  return productEdition;
}
