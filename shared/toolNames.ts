/** The runtime's own tools by the names under which the product's views and rules know them. */
const PRODUCT_TOOL_NAMES = new Map([
  ["bash", "run_command"],
  ["read", "read_text_file"],
  ["write", "write_text_file"],
  ["edit", "edit_text_file"],
  ["ls", "list_dir"],
  ["grep", "search_files"],
  ["find", "search_files"],
]);

/** Users name tools by either of their names. Gives every name by which the runtime knows what they mean. */
export function runtimeToolNames(names: readonly string[]): string[] {
  const known = [...PRODUCT_TOOL_NAMES].flatMap(([own, product]) => (names.includes(product) ? own : []));
  return [...names, ...known];
}

/** Any other tool keeps its name. */
export function productToolName(name: string): string {
  return PRODUCT_TOOL_NAMES.get(name) ?? name;
}
