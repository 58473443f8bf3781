import { answeredBy, connectModel } from "../../support/connectModel.ts";
import { ModelServer } from "../../support/modelServer/ModelServer.ts";
import { TestHost } from "../../support/TestHost.ts";
import { PanelDriver } from "./PanelDriver.ts";
import { SystemPrograms } from "./SystemPrograms.ts";
import { TestSite } from "./TestSite.ts";

/** The program with a model, some conversations and a site to visit. The host is the caller's to dispose of. */
export async function startScene(conversations: string[], env: Record<string, string> = {}) {
  const programs = new SystemPrograms();
  const [site, model] = await Promise.all([TestSite.start(), ModelServer.start()]);
  const host = await TestHost.start({
    window: "headless",
    env: { ...answeredBy(model), ...programs.env, ...env },
  });
  const panel = await PanelDriver.withConversations(host, conversations);
  await connectModel(panel.page);
  const stopStandIns = () => Promise.all([site.stop(), model.stop(), programs.remove()]);
  return { programs, site, model, host, panel, stopStandIns };
}
