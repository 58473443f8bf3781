import type { OutreachJob } from "./outreach.ts";

const INSTRUCTIONS = /^<outreach-instructions>\n.*?\n<\/outreach-instructions>\n\n/s;
const IDS = /\sjob_id: [\da-f-]{36}\scompany_id: [\da-f-]{36}$/gm;

/** The message that begins a campaign's run. */
export function outreachKickoff(instructions: string, request: string, jobs: OutreachJob[]): string {
  // Names come from strangers. In quotes they cannot pass for a line of the request.
  const companies = jobs.map(
    (job) => `- ${JSON.stringify(job.companyName)}　job_id: ${job.id}　company_id: ${job.companyId}`,
  );
  return `<outreach-instructions>\n${instructions}\n</outreach-instructions>\n\n${request}\n\n${companies.join("\n")}`;
}

/** The request and the companies' names. Any other message is given as it is. */
export function withoutOutreachInstructions(message: string): string {
  return INSTRUCTIONS.test(message) ? message.replace(INSTRUCTIONS, "").replace(IDS, "") : message;
}
