export const MAX_RESULTS_PARAMETER = {
  type: "integer",
  minimum: 1,
  maximum: 50,
  description: "最多返回条数，默认 10",
} as const;

/** Where in a long text to go on. */
export const OFFSET_PARAMETER = {
  type: "integer",
  minimum: 0,
  description: "长文没有一次给全时，用返回的 offset 继续读取",
} as const;
