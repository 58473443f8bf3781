import { Check, Download, LoaderCircle } from "lucide-react";
import { create } from "zustand";
import { downloadSkill } from "../../../shared/api/skills.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { fromBase64 } from "../../shell/base64.ts";
import { classNames } from "../../shell/classNames.ts";
import { getTexts, useTexts } from "../../shell/i18n/language.ts";
import { skillMarketTexts } from "../../shell/i18n/texts/skillMarket.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { useDiscoveryStore } from "../discovery/discoveryStore.ts";
import { semverCompare } from "./figures.ts";

const useInstalling = create<{ urls: string[] }>()(() => ({ urls: [] }));

async function installFromUrl(url: string, slug: string | undefined): Promise<void> {
  useInstalling.setState(({ urls }) => ({ urls: [...urls, url] }));
  try {
    const [{ base64 }, { installPackage }] = await Promise.all([
      // Skips the queue and uses connections of its own, so that a slow download does not hold up other calls.
      callRoute(downloadSkill, { url }, { unqueued: true, hostName: "skills" }),
      import("../skills/skillPackages.ts"),
    ]);
    await installPackage(fromBase64(base64), { slug, isUpdate: true });
  } catch (error) {
    showFailure(getTexts(skillTexts).importFailed, error);
  }
  useInstalling.setState(({ urls }) => ({ urls: urls.filter((other) => other !== url) }));
}

interface InstallButtonProps {
  /** Where to download the skill; undefined if it is part of the program. */
  url?: string;
  name: string;
  /**
   * The skill's ID in the catalogue, under which it is installed. A skill with an ID cannot be installed again while it
   * is up to date.
   */
  slug?: string;
  version?: string;
}

export function InstallButton({ url, name, slug, version }: InstallButtonProps) {
  const texts = useTexts(skillMarketTexts);
  const installed = useDiscoveryStore(({ skills }) => skills.find((skill) => skill.name === name));
  const isInstalling = useInstalling(({ urls }) => urls.includes(url ?? ""));
  const hasUpdate = installed?.version && version && semverCompare(installed.version, String(version)) < 0;
  const atRest = hasUpdate ? "update" : installed || !url ? "installed" : "install";
  const state = isInstalling ? "installing" : atRest;
  const Icon = { installing: LoaderCircle, installed: Check, update: Download, install: Download }[state];
  return (
    <Button
      size="sm"
      variant="outline"
      disabled={isInstalling || (state === "installed" && (!url || slug !== undefined))}
      onClick={() => url && installFromUrl(url, slug)}
      className={classNames(
        state === "update" && "border-transparent bg-warning-soft text-warning",
        state === "installed" && "border-transparent bg-success-soft text-success disabled:opacity-100",
      )}
    >
      <Icon size={14} className={classNames(isInstalling && "animate-spin")} />
      {texts[state]}
    </Button>
  );
}
