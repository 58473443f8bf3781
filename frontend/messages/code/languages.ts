import type { Syntax } from "refractor/core";

/** The languages that code is coloured for; each grammar is loaded when the first such block is drawn. */
export const languageLoaders: Readonly<Record<string, () => Promise<{ default: Syntax }>>> = {
  bash: () => import("refractor/bash"),
  c: () => import("refractor/c"),
  cpp: () => import("refractor/cpp"),
  css: () => import("refractor/css"),
  diff: () => import("refractor/diff"),
  docker: () => import("refractor/docker"),
  go: () => import("refractor/go"),
  graphql: () => import("refractor/graphql"),
  java: () => import("refractor/java"),
  javascript: () => import("refractor/javascript"),
  json: () => import("refractor/json"),
  jsx: () => import("refractor/jsx"),
  kotlin: () => import("refractor/kotlin"),
  less: () => import("refractor/less"),
  markdown: () => import("refractor/markdown"),
  markup: () => import("refractor/markup"),
  php: () => import("refractor/php"),
  powershell: () => import("refractor/powershell"),
  python: () => import("refractor/python"),
  ruby: () => import("refractor/ruby"),
  rust: () => import("refractor/rust"),
  sass: () => import("refractor/sass"),
  scss: () => import("refractor/scss"),
  sql: () => import("refractor/sql"),
  swift: () => import("refractor/swift"),
  toml: () => import("refractor/toml"),
  tsx: () => import("refractor/tsx"),
  typescript: () => import("refractor/typescript"),
  yaml: () => import("refractor/yaml"),
};

const ALIASES = new Map(
  Object.entries({
    bash: "sh shell zsh console terminal",
    cpp: "cc cxx hpp",
    diff: "patch",
    docker: "dockerfile",
    go: "golang",
    graphql: "gql",
    javascript: "js mjs cjs node",
    json: "json5 jsonc jsonl",
    kotlin: "kt kts",
    markdown: "md mdx",
    markup: "html htm xml svg vue",
    powershell: "ps1 pwsh",
    python: "py python3",
    ruby: "rb",
    rust: "rs",
    sql: "mysql postgresql postgres sqlite",
    typescript: "ts mts cts",
    yaml: "yml",
  }).flatMap(([language, names]) => names.split(" ").map((name) => [name, language])),
);

/** The name of the grammar for the word after a block's opening "```", or nothing if no grammar is known for it. */
export function normalizeLanguage(name: string | undefined): string | undefined {
  const word = name?.toLowerCase() ?? "";
  return Object.hasOwn(languageLoaders, word) ? word : ALIASES.get(word);
}

const EXTENSIONS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    typescript: "ts",
    tsx: "tsx",
    javascript: "js",
    jsx: "jsx",
    python: "py",
    bash: "sh",
    shell: "sh",
    json: "json",
    html: "html",
    css: "css",
    sql: "sql",
    rust: "rs",
    go: "go",
    java: "java",
    kotlin: "kt",
    swift: "swift",
    ruby: "rb",
    php: "php",
    yaml: "yml",
    toml: "toml",
    xml: "xml",
    markdown: "md",
    c: "c",
    cpp: "cpp",
  }),
);

/** The extension of the file that a code block is saved as. */
export function fileExtensionOf(language: string | undefined): string {
  return EXTENSIONS.get(language ?? "") ?? "txt";
}
