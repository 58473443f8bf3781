/**
 * What the program's own skills do, for users who don't read Chinese. Their files say it in Chinese, for the model
 * as well.
 */
export const builtinSkillsInEnglish = {
  docx: "Create, read and edit Word documents (.docx): contracts, quotations, product sheets and reports",
  pdf: "Work with PDF files: extract text, merge, split, fill in forms, encrypt, or make new ones",
  pptx: "Create, read and edit presentations (.pptx): company profiles, product pitches and reports",
  xlsx: "Work with spreadsheets (.xlsx, .csv, .tsv): read, sort, calculate; quotations, packing lists and statistics",
  "mermaid-diagram": "Draw flowcharts, sequence, ER, Gantt and state diagrams and mind maps with Mermaid",
  "skill-creator": "Create skills, change them and try them out on real examples",
  "one-click-outreach":
    "Works through the outreach started on the customer page: researches each company and writes its email",
};
