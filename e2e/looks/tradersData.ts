// What the screens are filled with: an invented firm of Ningbo, and people who might buy its lamps.

import type { ChatMessage } from "../../shared/conversation.ts";
import type { NewScheduledTask } from "../../shared/schedule.ts";

/**
 * The first search has the same tool and input as call t1 in quotation().
 */
export const searches = [
  { toolName: "tavo_search_pro", query: { ProductName: "garden lamps", Country: "Germany" } },
  { toolName: "tavo_map_pro", query: { keyword: "lighting wholesaler", location: "Rotterdam" } },
];

/**
 * The columns are told apart by position alone, and buyers unpacks them in this order. The rows
 * differ on purpose of layout: a company name may be eight letters or more than fifty, in Latin or
 * Chinese script, with umlauts and an ampersand.
 */
const firms: [
  name: string,
  countryCode: string,
  city: string,
  person: string,
  domain: string,
  staff: number,
][] = [
  [
    "Müller Leuchtenvertrieb GmbH & Co. KG",
    "de",
    "Hamburg",
    "Jürgen Müller",
    "mueller-leuchten.example",
    140,
  ],
  [
    "Van der Berg Verlichting en Tuinartikelen B.V.",
    "nl",
    "Rotterdam",
    "Sanne van der Berg",
    "vdberg.example",
    64,
  ],
  [
    "Hoa Binh Hardware Import and Export Joint Stock Company",
    "vn",
    "Hanoi",
    "Nguyen Van An",
    "hoabinh-hardware.example",
    900,
  ],
  ["Nordic Garden AB", "se", "Malmö", "Elin Lindqvist", "nordicgarden.example", 28],
  ["Ferretería Los Andes S.A.C.", "pe", "Lima", "Carlos Quispe", "losandes.example", 75],
  ["Bright & Sons Ltd", "gb", "Leeds", "Amelia Bright", "brightandsons.example", 12],
  ["宁波宏达照明电器有限公司", "cn", "宁波", "王建国", "hongda.example", 320],
  ["Lumen Oy", "fi", "Tampere", "Aino Korhonen", "lumen-oy.example", 41],
  ["Al Noor Trading Establishment", "ae", "Dubai", "Omar Haddad", "alnoor.example", 55],
  ["Prairie Outdoor Supply Inc.", "us", "Omaha", "Dana Whitfield", "prairie-outdoor.example", 210],
];

/**
 * Mail and web addresses are derived from the domain, so the first firm gets
 * purchasing.department@mueller-leuchten.example, which is also the sender of the inquiry in
 * inbox; change one and the other no longer matches. The phone number ends in 1000 plus the row's
 * index, 1000 for the first firm and 1009 for the tenth, so a row put in between shifts the
 * numbers of those after it.
 */
export const buyers = firms.map(([name, countryCode, city, person, domain, employeeCount], index) => ({
  name,
  countryCode,
  city,
  person,
  domain,
  employeeCount,
  websiteUrl: `https://${domain}`,
  industry: "Lighting wholesale",
  description: "Imports garden and path lamps for builders' merchants and garden centres.",
  mail: `purchasing.department@${domain}`,
  phone: `+49 40 5550 ${1000 + index}`,
}));

/**
 * Ages are hours before now, not dates, and run from the oldest mail to the newest: 720, 50, 22
 * and 3. Only two entries have a file, so whoever reads the list must allow for its absence.
 */
export const inbox = [
  {
    from: "Aino Korhonen <aino@lumen-oy.example>",
    subject: "Delivery date of order 4471",
    hoursAgo: 30 * 24,
    text: "Hello,\n\nwhen does the container leave Ningbo?\n\nAino",
  },
  {
    from: "王建国 <wang@hongda.example>",
    subject: "关于太阳能庭院灯外壳模具费用分摊与交货期的补充说明",
    hoursAgo: 50,
    text: "请查收附件。",
    file: "模具费用分摊说明（第三版）.pdf",
  },
  {
    from: "Sanne van der Berg <s.vanderberg@vdberg.example>",
    subject: "Re: Samples of the path light",
    hoursAgo: 22,
    text: "Dear Li Wei,\n\nthe samples arrived and the finish is very good. Which certificates can you send?\n\nSanne",
  },
  {
    from: "Jürgen Müller <purchasing.department@mueller-leuchten.example>",
    subject: "Inquiry: 2,000 garden lamps, IP66",
    hoursAgo: 3,
    text: "Dear Ms Li,\n\nwe are looking for 2,000 garden lamps with IP66 for delivery in March. Please send us your best price FOB Ningbo, and the test reports.\n\nKind regards\nJürgen Müller\nHead of purchasing",
    file: "Specification garden lamps 2026.pdf",
  },
];

/**
 * Each key is a page's title, and the names in double brackets are keys of this same record.
 * Payment terms points to Certificates, and the other two pages point to Payment terms, so
 * renaming either means changing the texts that mention it.
 */
export const knowledgePages: Record<string, string> = {
  "Payment terms": "30 % deposit, the rest against the copy of the bill of lading. See [[Certificates]].",
  Certificates: "CE, RoHS and ERP for all lamps; IP66 reports by an accredited laboratory in Ningbo.",
  户外投光灯常见问题与安装说明:
    "户外投光灯的起订量是 500 只，交货期 25 天。质保五年。参见 [[Payment terms]]。",
  "Freight to Hamburg, Rotterdam and Antwerp":
    "A 40-foot container takes 5,200 path lights. See [[Payment terms]].",
};

/**
 * One task for each kind of schedule used here: a manual one has no time, and only the weekly one
 * has a day, where 5 is the Friday of its name. The type is partial because the entries leave
 * fields out; status, for instance, is set on the paused task alone.
 */
export const tasks: Partial<NewScheduledTask>[] = [
  {
    name: "New inquiries of the night",
    prompt: "Sum up the inquiries that came in since yesterday evening, the most urgent first.",
    schedule: { frequency: "weekdays", time: { hour: 8, minute: 30 } },
  },
  {
    name: "每周五整理本周报价并提醒尚未回复的客户",
    prompt: "列出本周发出的报价，标出超过三天没有回复的客户。",
    schedule: { frequency: "weekly", dayOfWeek: 5, time: { hour: 17, minute: 0 } },
  },
  {
    name: "Exchange rate",
    prompt: "Tell me the rate of the euro to the yuan.",
    schedule: { frequency: "manual" },
    status: "paused",
  },
];

/**
 * The empty default for slug does not come into play, as each row has one; it keeps the type a
 * plain string where the compiler counts an array's element as possibly undefined.
 */
export const skills = [
  ["customs-codes", "Customs codes", "Finds the HS code of a product and the duties of a country."],
  ["fair-visits", "Fair visits", "Plans the visits of a trade fair and writes the invitations to buyers."],
  [
    "letters-of-credit",
    "Letters of credit",
    "Checks the documents of a letter of credit for what a bank would refuse.",
  ],
  ["photo-cutout", "Product photographs", "Cuts products out of photographs and puts them on white."],
].map(([slug = "", name, description]) => ({
  slug,
  name,
  description,
  version: "1.2.0",
  markdown: `# ${name}`,
}));

/**
 * The price is for one piece and no sum is stored: 1200 path lights at 3.85 make 4620, and all
 * five lines together 20295.
 */
export const quotedItems: [item: string, pieces: number, price: number][] = [
  ["Path light, 6 W, IP66", 1200, 3.85],
  ["Bollard, 10 W, 60 cm", 400, 14.2],
  ["Wall lamp, 8 W, graphite", 600, 6.4],
  ["Spotlight on a spike, 5 W", 800, 4.1],
  ["Solar lantern, 3 W", 500, 5.75],
];

/**
 * Markdown, in which the empty line before the table and the row of dashes are needed for it to be
 * read as a table; --: sets the last column to the right. quotation() uses the text twice, as the
 * message's content and as the last part of its timeline.
 */
const answer = `Five importers fit, and three of them buy from China already:

| Company | City | Contact | Lamps a year |
|---|---|---|--:|
| Müller Leuchtenvertrieb GmbH & Co. KG | Hamburg | Jürgen Müller | 48,000 |
| Van der Berg Verlichting B.V. | Rotterdam | Sanne van der Berg | 31,000 |
| Nordic Garden AB | Malmö | Elin Lindqvist | 12,500 |

All are on the customer page now. **Müller** asked for IP66 lamps last week, so I would write there first. The quotation is ready:`;

/** A question, the work on it, and its answer with a file. */
export function quotation(folder: string): ChatMessage[] {
  // Ten minutes before the call, in milliseconds. All other times are counted from here, so the
  // conversation looks recent whenever it is made: the answer is stamped one second later, and
  // each tool call ends after four.
  const at = Date.now() - 600_000;
  // The path appears in the input of the write call and again in its file effect, and both must
  // name the same file.
  const file = `${folder}/Quotation HY-2026-118.xlsx`;
  const call = (id: string, name: string, input: Record<string, unknown>, result: string) => ({
    id,
    name,
    input,
    result,
    isExecuting: false,
    startTime: at,
    endTime: at + 4000,
  });
  const toolCalls = [
    call("t1", "tavo_search_pro", { ProductName: "garden lamps", Country: "Germany" }, "5 companies"),
    call("t2", "web_search", { query: "garden lamp importers Hamburg" }, "12 results"),
    {
      ...call("t3", "write", { path: file }, "Written"),
      fileEffects: [{ path: file, operation: "write", role: "deliverable", source: "declared" }],
    },
  ];
  // Parts count as completed unless told otherwise; only the closing text is marked final.
  const part = (id: string, type: string, content: string, status = "completed") => ({
    id,
    type,
    content,
    status,
  });
  // Refers to a tool call by its id, so tool("t1") becomes the part p-t1 for the call t1. An id
  // that is not among toolCalls would leave the part pointing at nothing.
  const tool = (id: string) => ({ id: `p-${id}`, type: "tool", stepId: id, toolCallId: id });
  // The helpers give type and status as plain strings, and the cast loosens the compiler's check,
  // so a change to ChatMessage may have to be carried over here by hand.
  return [
    {
      id: "m1",
      role: "user",
      content:
        "Who in Germany and the Netherlands buys garden lamps? Prepare a quotation for the best of them.",
      timestamp: at,
      loopId: "l1",
    },
    {
      id: "m2",
      role: "assistant",
      content: answer,
      timestamp: at + 1000,
      loopId: "l1",
      executionDuration: 94,
      toolCalls,
      timeline: [
        part("p1", "thinking", "Importers with a warehouse near a port are the likeliest."),
        tool("t1"),
        tool("t2"),
        tool("t3"),
        part("p2", "text", answer, "final"),
      ],
    },
  ] as ChatMessage[];
}
