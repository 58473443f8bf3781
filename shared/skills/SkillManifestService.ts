import { isRecord } from "../isRecord.ts";
import { givenText } from "../looseValues.ts";
import { SkillMarkdownDocument } from "./SkillMarkdownDocument.ts";
import { type MetadataMap, SkillMetadataReader } from "./SkillMetadataReader.ts";

export interface SkillManifest {
  frontmatter: string;
  content: string;
  metadata: MetadataMap;
  skillDir: string;
  fallbackName: string;
}

class SkillManifestService {
  read(raw: string, filePath?: string): SkillManifest {
    const document = new SkillMarkdownDocument(raw, filePath);
    const { skillDir, fallbackName } = document;
    const { frontmatter, content } = document.split();
    return { frontmatter, content, metadata: SkillMetadataReader.read(frontmatter), skillDir, fallbackName };
  }

  extractName(raw: string, fallbackName?: string): string | undefined {
    return givenText(this.read(raw).metadata.get("name")) ?? givenText(fallbackName);
  }

  extractVersion(raw: string): string | undefined {
    const { metadata } = this.read(raw);
    const nested = metadata.get("metadata");
    return givenText(metadata.get("version")) ?? (isRecord(nested) ? givenText(nested.version) : undefined);
  }

  patchName(raw: string, newName: string): string {
    const document = new SkillMarkdownDocument(raw);
    const { frontmatter } = document.split();
    const blocks = frontmatter ? SkillMetadataReader.blocks(frontmatter) : [];
    const line = `name: ${newName}`;
    const lines = blocks.flatMap((block) => (block.key === "name" ? line : block.lines));
    return document.withFrontmatter((lines.includes(line) ? lines : [line, ...lines]).join("\n"));
  }
}

export const skillManifestService = new SkillManifestService();
