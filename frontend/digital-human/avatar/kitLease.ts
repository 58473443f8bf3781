import { getTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { MarlunGlobals } from "../kit/contract.ts";
import { createMarlunSpeech } from "./marlunSpeech.ts";

const log = createLogger("Marlun");

const CORE = "avatar/core.js";
const RENDER = "avatar/render.js";
/** Finds the style elements that the avatar kit adds to the page when it loads. */
const STYLES = "style[data-marlun-render]";

const kit = globalThis as MarlunGlobals;

export interface KitLease {
  core: NonNullable<MarlunGlobals["MarlunCore"]>;
  render: NonNullable<MarlunGlobals["MarlunRender"]>;
  /** Gives the lease back. Calling it a second time has no effect. */
  release: () => void;
}

let consumers = 0;
let loading: Promise<void> | undefined;
let styles: HTMLStyleElement[] = [];

/** Loads the avatar kit. Its scripts stay until the page is closed, its styles only while somebody holds a lease. */
export async function acquireMarlunSdk(): Promise<KitLease> {
  consumers++;
  let isHeld = true;
  const release = () => {
    if (!isHeld) return;
    isHeld = false;
    consumers--;
    if (consumers === 0) for (const style of styles) style.remove();
  };
  try {
    kit.MarlunSpeech = await createMarlunSpeech();
    await ensureMarlunSdkLoaded();
    if (!kit.MarlunCore || !kit.MarlunRender) {
      throw new Error("Marlun SDK 已加载，但未暴露预期的全局对象");
    }
    document.head.append(...styles);
    return { core: kit.MarlunCore, render: kit.MarlunRender, release };
  } catch (error) {
    release();
    log.error("The kit could not be loaded", error);
    throw new Error(getTexts(digitalHumanTexts).kitFailed, { cause: error });
  }
}

/** Loads the avatar kit's scripts once. If that fails, the next call tries again. */
async function ensureMarlunSdkLoaded(): Promise<void> {
  if (kit.MarlunCore && kit.MarlunRender) return;
  loading ??= loadScripts().finally(() => {
    loading = undefined;
  });
  await loading;
}

async function loadScripts(): Promise<void> {
  if (!kit.MarlunCore) await loadClassicScript(CORE);
  if (!kit.MarlunRender) await loadClassicScript(RENDER);
  styles = [...document.querySelectorAll<HTMLStyleElement>(STYLES)];
}

async function loadClassicScript(relativePath: string): Promise<void> {
  const script = document.createElement("script");
  script.src = new URL(relativePath, document.baseURI).href;
  await new Promise<void>((resolve, reject) => {
    script.onload = () => resolve();
    script.onerror = () => {
      script.remove();
      reject(new Error(`Marlun SDK 加载失败: ${relativePath}`));
    };
    document.head.append(script);
  });
}
