import type { Extension } from "@codemirror/state";

type Grammar = () => Promise<Extension>;

const script =
  (options?: { jsx?: boolean; typescript?: boolean }): Grammar =>
  async () =>
    (await import("@codemirror/lang-javascript")).javascript(options);
const markup: Grammar = async () => (await import("@codemirror/lang-html")).html();
const styles: Grammar = async () => (await import("@codemirror/lang-css")).css();
const markdown: Grammar = async () => (await import("@codemirror/lang-markdown")).markdown();
const python: Grammar = async () => (await import("@codemirror/lang-python")).python();
const cFamily: Grammar = async () => (await import("@codemirror/lang-cpp")).cpp();

const grammars = new Map<string, Grammar>([
  ["javascript", script()],
  ["js", script()],
  ["jsx", script({ jsx: true })],
  ["typescript", script({ typescript: true })],
  ["ts", script({ typescript: true })],
  ["tsx", script({ jsx: true, typescript: true })],
  ["html", markup],
  ["markup", markup],
  ["css", styles],
  ["scss", styles],
  ["less", styles],
  ["json", async () => (await import("@codemirror/lang-json")).json()],
  ["markdown", markdown],
  ["md", markdown],
  ["python", python],
  ["py", python],
  ["c", cFamily],
  ["cpp", cFamily],
  ["h", cFamily],
  ["java", async () => (await import("@codemirror/lang-java")).java()],
  ["sql", async () => (await import("@codemirror/lang-sql")).sql()],
]);

/** The function that loads the grammar for a language or a file extension. Nothing if there is none. */
export function resolveLanguage(key: string): Grammar | undefined {
  return grammars.get(key);
}
