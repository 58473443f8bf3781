/** The source channels under which the results of the data tools are filed. Any other tool is its own channel. */
export const SOURCE_LABELS = {
  map: "地图",
  yellow_page: "黄页",
  social: "社媒",
  decision_maker: "决策人",
  website: "官网",
  shipping: "航运",
  customs: "海关",
} as const;

/** Whether a source finds new companies or tells more about known ones. */
export type SourceStage = "discovery" | "enrichment";

/** Stands between keywords, and between the parts of a region, wherever they are stored or shown as one text. */
export const PART_SEPARATOR = " · ";
