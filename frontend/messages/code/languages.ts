/** The languages that code is coloured for; each grammar is loaded when the first such block is drawn. */
export const languageLoaders: Readonly<Record<string, () => Promise<{ default: unknown }>>> = {
  bash: () => import("react-syntax-highlighter/dist/esm/languages/prism/bash"),
  c: () => import("react-syntax-highlighter/dist/esm/languages/prism/c"),
  cpp: () => import("react-syntax-highlighter/dist/esm/languages/prism/cpp"),
  css: () => import("react-syntax-highlighter/dist/esm/languages/prism/css"),
  diff: () => import("react-syntax-highlighter/dist/esm/languages/prism/diff"),
  docker: () => import("react-syntax-highlighter/dist/esm/languages/prism/docker"),
  go: () => import("react-syntax-highlighter/dist/esm/languages/prism/go"),
  graphql: () => import("react-syntax-highlighter/dist/esm/languages/prism/graphql"),
  java: () => import("react-syntax-highlighter/dist/esm/languages/prism/java"),
  javascript: () => import("react-syntax-highlighter/dist/esm/languages/prism/javascript"),
  json: () => import("react-syntax-highlighter/dist/esm/languages/prism/json"),
  jsx: () => import("react-syntax-highlighter/dist/esm/languages/prism/jsx"),
  kotlin: () => import("react-syntax-highlighter/dist/esm/languages/prism/kotlin"),
  less: () => import("react-syntax-highlighter/dist/esm/languages/prism/less"),
  markdown: () => import("react-syntax-highlighter/dist/esm/languages/prism/markdown"),
  markup: () => import("react-syntax-highlighter/dist/esm/languages/prism/markup"),
  php: () => import("react-syntax-highlighter/dist/esm/languages/prism/php"),
  powershell: () => import("react-syntax-highlighter/dist/esm/languages/prism/powershell"),
  python: () => import("react-syntax-highlighter/dist/esm/languages/prism/python"),
  ruby: () => import("react-syntax-highlighter/dist/esm/languages/prism/ruby"),
  rust: () => import("react-syntax-highlighter/dist/esm/languages/prism/rust"),
  sass: () => import("react-syntax-highlighter/dist/esm/languages/prism/sass"),
  scss: () => import("react-syntax-highlighter/dist/esm/languages/prism/scss"),
  sql: () => import("react-syntax-highlighter/dist/esm/languages/prism/sql"),
  swift: () => import("react-syntax-highlighter/dist/esm/languages/prism/swift"),
  toml: () => import("react-syntax-highlighter/dist/esm/languages/prism/toml"),
  tsx: () => import("react-syntax-highlighter/dist/esm/languages/prism/tsx"),
  typescript: () => import("react-syntax-highlighter/dist/esm/languages/prism/typescript"),
  yaml: () => import("react-syntax-highlighter/dist/esm/languages/prism/yaml"),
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

/** The grammar for the word behind a code fence; nothing for a word that none is known for. */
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

/** Of the file that a code block is saved as. */
export function fileExtensionOf(language: string | undefined): string {
  return EXTENSIONS.get(language ?? "") ?? "txt";
}
