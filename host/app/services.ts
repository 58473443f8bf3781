import { join } from "node:path";
import { openTarget } from "../../desktop/system/openTarget.ts";
import { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
import { CUSTOMERS_CHANGED_EVENT } from "../../shared/api/leads.ts";
import { KEYRING_OPENED_EVENT } from "../../shared/api/secrets.ts";
import { createAccount } from "../account/createAccount.ts";
import { createAgent } from "../agent/createAgent.ts";
import { AgUiRunSessionRegistry } from "../agent/runs/AgUiRunSessionRegistry.ts";
import { eventRoutes } from "../api/eventRoutes.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { healthRoutes } from "../api/healthRoutes.ts";
import { RealtimeEventService } from "../api/RealtimeEventService.ts";
import { createBrowser } from "../browser/createBrowser.ts";
import { createConversations } from "../conversations/createConversations.ts";
import { createFiles } from "../files/createFiles.ts";
import { createIm } from "../im/createIm.ts";
import { createKnowledge } from "../knowledge/createKnowledge.ts";
import { createMemory } from "../knowledge/memory/createMemory.ts";
import { createLeads } from "../leads/createLeads.ts";
import { createMail } from "../mail/createMail.ts";
import { createModels } from "../models/createModels.ts";
import { createNetwork } from "../network/createNetwork.ts";
import { modelFetch } from "../network/modelFetch.ts";
import { followSystemProxy } from "../network/outside.ts";
import { vendorFetch, vendorHosts } from "../network/vendorFetch.ts";
import { createNotices } from "../notices/createNotices.ts";
import { createRuntimes } from "../runtimes/createRuntimes.ts";
import { createSchedules } from "../schedules/createSchedules.ts";
import { createSecrets } from "../secrets/createSecrets.ts";
import { createSkills } from "../skills/createSkills.ts";
import { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";
import { createSystem } from "../system/createSystem.ts";
import { createTools } from "../tools/createTools.ts";
import { createUpdate } from "../update/createUpdate.ts";
import { createVoiceFiles } from "../voice/createVoiceFiles.ts";
import { createWidgets } from "../widgets/createWidgets.ts";
import { createWebViews } from "../window/createWebViews.ts";
import { windowRoutes } from "../window/windowRoutes.ts";
import type { HostContext } from "./hostContext.ts";

/**
 * Makes every service once and hands them to each other. Headless mode calls this as well, but never a domain's
 * `routes` or `start`. So whatever only the desktop program may run has to begin in one of those two.
 */
export async function createServices(context: HostContext) {
  const { dataDirectory, isToken, ownsData, window } = context;
  const agentDirectory = join(context.homeStateDirectory, "agent-runtime");
  const events = new RealtimeEventService();
  const agentSettings = new RuntimeSettings(new PrivateJsonFile(join(agentDirectory, "settings.json")));
  const runtimes = createRuntimes({ ...context, events, agentSettings, hasDesktop: window !== undefined });
  const hosts = vendorHosts();
  followSystemProxy();
  const fetchFrom = vendorFetch(hosts);
  const redirectedHosts = { names: [...hosts.keys()], fetch: fetchFrom };
  const webViews = createWebViews({ ...context, redirectedHosts });
  const secrets = await createSecrets(dataDirectory, () => events.publish(KEYRING_OPENED_EVENT, {}));
  const models = await createModels({
    dataDirectory,
    agentDirectory,
    secrets: secrets.secrets,
    version: context.build.version,
    fetch: modelFetch(fetchFrom),
    publish: (event, data) => events.publish(event, data),
    openAddress: window && openTarget,
  });
  const runs = new AgUiRunSessionRegistry();
  window?.pageChanged.on(() => runs.stopUnattended());
  const conversations = createConversations({
    ...context,
    isConversationRunning: (id) => runs.has(id),
    endConversation: (id) => agent.endConversation(id),
  });
  const system = createSystem({ ...context, publish: (event, data) => events.publish(event, data) });
  const { notifications } = system;
  const schedules = createSchedules({ ...context, isConversationRunning: (id) => runs.has(id) });
  const tools = createTools({
    events,
    notifications,
    scheduledTasks: ownsData ? schedules.tasks : undefined,
    imageModels: models.images,
    fetch: fetchFrom,
    version: context.build.version,
    homeStateDirectory: context.homeStateDirectory,
    hasDesktop: window !== undefined,
    views: webViews.views,
    findProgram: runtimes.resolvePreinstallCommandWithArgs,
  });
  const leads = createLeads({
    ownsData,
    dataDirectory,
    services: context.build.services,
    fetch: fetchFrom,
    secrets: secrets.secrets,
    sendMail: (order) => mail.send(order),
    onChange: () => events.publish(CUSTOMERS_CHANGED_EVENT, {}),
    notifications,
  });
  const mail = createMail({
    dataDirectory,
    window,
    guardedFiles: context.guardedFiles,
    publish: (event, data) => events.publish(event, data),
    homeStateDirectory: context.homeStateDirectory,
    secrets: secrets.secrets,
    notifications,
    folders: conversations.folders,
    jovAddress: context.build.services.jov,
    fetch: fetchFrom,
    customers: leads.customerMails,
  });
  const knowledge = createKnowledge(context.homeStateDirectory);
  const skills = createSkills({ ...context, fetch: fetchFrom });
  const memory = createMemory({
    agentDirectory,
    conversations,
    manageSkills: skills.manageTool,
  });
  const browser = createBrowser({
    ...context,
    ...webViews,
    fetch: fetchFrom,
    getPreinstallEnv: runtimes.getPreinstallEnv,
    getConversationOutputDir: (id) => conversations.folders.outputs(id),
    formerFiles: conversations.folders.formerFiles,
  });
  const agent = createAgent({
    agentDirectory,
    settings: agentSettings,
    runs,
    models,
    conversations,
    projects: context.projects,
    events,
    fetch: modelFetch(fetchFrom),
    edition: context.edition,
    homeStateDirectory: context.homeStateDirectory,
    sessionAdditions: [memory.sessionAddition, knowledge.sessionAddition, tools.mcpServers, skills.history],
    toolProviders: [
      ...browser.toolProviders,
      ...knowledge.toolProviders,
      ...mail.toolProviders,
      ...leads.toolProviders,
      // These come last because some of them are offered only in projects, or only in a chat's first turn. When they go,
      // the tools before them stay in the vendor's prompt cache.
      skills.tools,
      tools.general,
    ],
    browserTools: browser.browserTools,
    textOf: knowledge.textOf,
    mailboxes: mail.mailboxes,
    ownsData,
  });
  const domains: HostDomain[] = [
    { routes: healthRoutes },
    context.guardedFiles,
    { routes: eventRoutes(events, isToken) },
    { routes: windowRoutes(window) },
    browser,
    webViews,
    secrets,
    models,
    createFiles(events, context, conversations.folders.formerFiles),
    createNetwork(fetchFrom),
    createAccount(context.build.services.account),
    createNotices(dataDirectory),
    createWidgets(context),
    createVoiceFiles(context),
    createUpdate({ ...context, events, fetch: fetchFrom }),
    runtimes,
    system,
    conversations,
    schedules,
    createIm({
      dataDirectory,
      secrets: secrets.secrets,
      events,
      pageChanged: window?.pageChanged,
      fetch: fetchFrom,
    }),
    tools,
    mail,
    leads,
    knowledge,
    memory,
    skills,
    agent,
  ];
  return { domains, agent, agentDirectory, models, secrets: secrets.secrets };
}
