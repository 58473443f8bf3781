/** The `parameters` of a tool. */
export function makeSchema(
  properties: Record<string, object>,
  required: string[] = [],
): Record<string, unknown> {
  return { type: "object", properties, required };
}
