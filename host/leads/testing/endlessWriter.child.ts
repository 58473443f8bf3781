// Works on a lead file until it is killed, and prints each step before it begins. So a printed step also shows that the
// step before it had been completed.
import { writeSync } from "node:fs";
import { LeadManagementService } from "../LeadManagementService.ts";
import { channel, company, contact, resultOf } from "./results.ts";

const [path = "", name] = process.argv.slice(2);
const begin = (step: string) => writeSync(1, `${step}\n`);

begin("open");
const service = new LeadManagementService(path);
for (let round = 0; ; round++) {
  const tag = `${name}r${round}x`;
  const contacts = Array.from({ length: 100 }, (_, index) =>
    contact("Eva", company(`${tag} ${index}`), { channels: [channel("email", `eva@${tag}${index}.de`)] }),
  );
  begin(`ingest ${tag}`);
  const { taskId } = service.database.ingest(
    { toolName: "contact_by_domains", query: {} },
    resultOf({ contacts }),
  );
  begin(`trash ${tag}`);
  const job = service.executeCleanup({ rules: ["selected"], companyQuery: { taskId } });
  begin(`purge ${tag}`);
  service.purgeCleanup(job.id);
}
