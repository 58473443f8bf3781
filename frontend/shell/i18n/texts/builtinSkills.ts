/**
 * English descriptions of the skills that ship with the program, shown to users. The skills' own files have Chinese
 * ones, which the model reads too.
 */
export const builtinSkillsInEnglish = {
  docx: "Create, read and edit Word documents (.docx): contracts, quotations, reports; turn them into PDF",
  pdf: "Work with PDF files: extract text, read scans, merge, split, fill in forms, stamp, encrypt, or make new ones; shrink photos",
  pptx: "Create, read and edit presentations (.pptx): company profiles, product pitches and reports",
  xlsx: "Work with spreadsheets (.xlsx, .xls, .csv, .tsv): read, calculate, change; quotations, packing lists, statistics",
  "mermaid-diagram":
    "Draw in the answer: bar, line and pie charts, flowcharts, sequence, ER, Gantt and state diagrams, mind maps",
  "skill-creator": "Create skills, change them and try them out on real examples",
  "one-click-outreach":
    "Works through the outreach started on the customer page: researches each company and writes its email",
};
