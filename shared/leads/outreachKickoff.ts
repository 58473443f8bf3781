import type { OutreachJob } from "./outreach.ts";

const INSTRUCTIONS = /^<outreach-instructions>\n.*?\n<\/outreach-instructions>\n\n/s;
const IDS = /\sjob_id: [\da-f-]{36}\scompany_id: [\da-f-]{36}$/gm;

/** The message that begins the agent's run for an outreach campaign. */
export function outreachKickoff(instructions: string, request: string, jobs: OutreachJob[]): string {
  // Strangers choose the names of their companies. In quotation marks, a name can't pass for a line of the user's
  // request.
  const companies = jobs.map(
    (job) => `- ${JSON.stringify(job.companyName)}　job_id: ${job.id}　company_id: ${job.companyId}`,
  );
  return `<outreach-instructions>\n${instructions}\n</outreach-instructions>\n\n${request}\n\n${companies.join("\n")}`;
}

/**
 * What the chat shows of the message that begins an outreach: the request and the companies' names. Any other message
 * is returned as it is.
 */
export function withoutOutreachInstructions(message: string): string {
  return INSTRUCTIONS.test(message) ? message.replace(INSTRUCTIONS, "").replace(IDS, "") : message;
}
