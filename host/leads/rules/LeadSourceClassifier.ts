import { SOURCE_LABELS, type SourceStage } from "../../../shared/leads/sources.ts";

export interface LeadSourceDefinition {
  /** The short name of the source that is stored in `source_channel`, such as "map". */
  key: string;
  label: string;
  stage: SourceStage;
}

/** The first pattern that matches a tool's name decides which source the tool searches. */
const TOOL_SOURCES: [toolName: RegExp, key: keyof typeof SOURCE_LABELS, stage: SourceStage][] = [
  [/^tavo_map_pro$/, "map", "discovery"],
  [/^tavo_search_pro$/, "yellow_page", "discovery"],
  [/^tavo_sns_search$/, "social", "discovery"],
  [/^sns_domain_query$/, "social", "enrichment"],
  [/^contact_by_/, "decision_maker", "enrichment"],
  [/^extract_contacts$/, "website", "enrichment"],
  [/^query_shipping$/, "shipping", "discovery"],
  [/^query_/, "customs", "discovery"],
];

const LABELS = new Map<string, string>(Object.entries(SOURCE_LABELS));

export class LeadSourceClassifier {
  classify(toolName: string): LeadSourceDefinition {
    const source = TOOL_SOURCES.find(([pattern]) => pattern.test(toolName));
    if (!source) return { key: toolName, label: toolName, stage: "discovery" };
    const [, key, stage] = source;
    return { key, label: this.labelForChannel(key), stage };
  }

  labelForChannel(key: string): string {
    return LABELS.get(key) ?? key;
  }

  stageForChannel(key: string): SourceStage {
    return key === "decision_maker" || key === "website" ? "enrichment" : "discovery";
  }
}
