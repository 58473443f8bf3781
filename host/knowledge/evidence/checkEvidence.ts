import { readFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { ACTIVITY_LOG, isSystemFile } from "../../../shared/knowledge/records.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { isInside } from "../../storage/isInside.ts";
import { hasEnding, readTextIfThere, statOf, walkVisibleFiles } from "../common/files.ts";
import { markFences } from "../common/markdown.ts";
import { distinct } from "../common/text.ts";
import { EXTRACT_NAME } from "../intake/WikiEvidenceImporter.ts";
import { frontmatterSources } from "../repository/pageMetadata.ts";
import { localSourcePath } from "../vault/lintVault.ts";
import { type EvidenceCandidate, findSuspects } from "./candidates.ts";
import { parseDocument } from "./parseDocument.ts";
import { readSourceBody } from "./readSourceBody.ts";

export const RAW_DIRECTORY = ".raw";
/** Of the files that can be compared with a page. */
export const SOURCE_ENDINGS = [".md", ".txt"];

const SOURCE_FIELD = /^\s*>\s*(?:来源|出处|Sources?)\s*[:：](.*)$/i;
const ARCHIVED_MARK = /^\s*>\s*(?:归档|已归档|Archived)\s*[:：]/i;
const LINK = /\[(?:\\.|[^\]\\]){0,1000}\]\(([^)]{0,2000})\)/g;

export interface EvidenceReference {
  /** As the page writes it. */
  raw: string;
  /** "unverifiable" is a note that names no file, such as that the content came from a conversation. */
  kind: "resolved" | "unresolvable" | "escapes" | "external" | "unverifiable";
  /** Absolute; only of a file that is there. */
  path?: string;
}

export interface EvidenceArticle {
  path: string;
  suspects: EvidenceCandidate[];
  errors: string[];
  references: EvidenceReference[];
}

export interface EvidenceReport {
  articles: EvidenceArticle[];
  suspectCount: number;
  errorCount: number;
  externalSourceCount: number;
  unverifiableSourceCount: number;
  /** From the raw folder. */
  unreferencedSources: string[];
}

/**
 * Compares every page of a folder with the files that its line "> 来源：" cites, or its front matter, where the
 * wiki keeps them. It only reads.
 */
export async function checkEvidence(knowledgeDir: string): Promise<EvidenceReport> {
  const root = resolve(knowledgeDir);
  const articles: EvidenceArticle[] = [];
  for (const path of await walkVisibleFiles(root, [".md"])) {
    if (!isSystemFile(path)) articles.push(await checkArticle(root, path));
  }
  const references = articles.flatMap((article) => article.references);
  const countOf = (kind: EvidenceReference["kind"]) => references.filter((each) => each.kind === kind).length;
  return {
    articles,
    suspectCount: articles.flatMap(({ suspects }) => suspects).length,
    errorCount: articles.flatMap(({ errors }) => errors).length,
    externalSourceCount: countOf("external"),
    unverifiableSourceCount: countOf("unverifiable"),
    unreferencedSources: await unreferencedSources(root, new Set(references.map(({ path }) => path))),
  };
}

async function checkArticle(root: string, path: string): Promise<EvidenceArticle> {
  const file = join(root, path);
  const text = await readFile(file, "utf8");
  const { header } = parseDocument(text);
  const quoted = header.flatMap((line) => SOURCE_FIELD.exec(line)?.[1]?.trim() || []);
  const listed = frontmatterSources(text).map((source) => localSourcePath(source) ?? source);
  const values = distinct([...quoted, ...listed]);
  if (values.length === 0) {
    const errors = header.some((line) => ARCHIVED_MARK.test(line)) ? [] : ["缺少来源字段"];
    return { path, suspects: [], errors, references: [] };
  }
  const references = await classifyReferences(root, dirname(file), values);
  const bodies: string[] = [];
  const errors: string[] = [];
  for (const { raw, kind, path: cited } of references) {
    const body = cited === undefined ? undefined : await readSourceBody(cited);
    if (body !== undefined) bodies.push(body);
    if (kind === "unresolvable") errors.push(`来源无法解析：${raw}`);
    if (kind === "escapes") errors.push(`来源指向知识库与原始资料之外：${raw}`);
  }
  return { path, suspects: findSuspects(text, bodies), errors, references };
}

async function classifyReferences(
  root: string,
  folder: string,
  values: string[],
): Promise<EvidenceReference[]> {
  const isFileInRoot = async (path: string) => isInside(root, path) && (await statOf(path))?.isFile();
  const isAddress = (text: string) => /^([a-z][a-z0-9+.-]*:)?\/\//i.test(text);

  const classifyLink = async (raw: string): Promise<EvidenceReference> => {
    const path = resolve(folder, percentDecoded(raw));
    if (isAddress(raw)) return { raw, kind: "external" };
    if (!isInside(root, path)) return { raw, kind: "escapes" };
    return (await isFileInRoot(path)) ? { raw, kind: "resolved", path } : { raw, kind: "unresolvable" };
  };
  const classifyPlain = async (raw: string): Promise<EvidenceReference> => {
    if (isAddress(raw)) return { raw, kind: "external" };
    for (const path of [folder, root].map((start) => resolve(start, percentDecoded(raw)))) {
      if (await isFileInRoot(path)) return { raw: percentDecoded(raw), kind: "resolved", path };
    }
    return { raw, kind: hasEnding(raw, SOURCE_ENDINGS) ? "unresolvable" : "unverifiable" };
  };

  return Promise.all(
    values.flatMap((value) => {
      const targets = [...value.matchAll(LINK)].map(([, target = ""]) => target.trim());
      const notes = value.replace(LINK, "").split(/[;；]/);
      return [
        ...targets.filter((target) => hasEnding(target, SOURCE_ENDINGS)).map(classifyLink),
        ...notes.flatMap((note) => note.trim() || []).map(classifyPlain),
      ];
    }),
  );
}

/** Raw files that no page cites and that the log does not name as having brought nothing new. */
async function unreferencedSources(root: string, cited: ReadonlySet<string | undefined>): Promise<string[]> {
  const disposed = noMaterialPaths((await readTextIfThere(join(root, ACTIVITY_LOG))) ?? "");
  const rawDir = join(root, RAW_DIRECTORY);
  const isAccountedFor = (path: string) =>
    cited.has(join(rawDir, path)) ||
    // The original, when a page cites the text that was taken from it.
    cited.has(join(rawDir, dirname(path), EXTRACT_NAME)) ||
    disposed.has(path) ||
    disposed.has(`${RAW_DIRECTORY}/${path}`);
  return (await walkVisibleFiles(rawDir, SOURCE_ENDINGS, () => {}))
    .filter((path) => !isAccountedFor(path))
    .sort();
}

function noMaterialPaths(log: string): Set<string> {
  const paths = new Set<string>();
  for (const { line, isFenced } of markFences(log)) {
    const path = /^##\s*\[[^\]]*\]\s*ingest \| no material:(.*)$/i.exec(line)?.[1];
    if (path && !isFenced) paths.add(path.trim().replace(/^[`"'<]+|[`"'>]+$/g, ""));
  }
  return paths;
}
