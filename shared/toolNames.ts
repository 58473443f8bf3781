/** The names that the runtime gives its own tools, and those by which the chat and the user's rules call them. */
const PRODUCT_TOOL_NAMES = new Map([
  ["bash", "run_command"],
  ["read", "read_text_file"],
  ["write", "write_text_file"],
  ["edit", "edit_text_file"],
  ["ls", "list_dir"],
  ["grep", "search_files"],
  ["find", "search_files"],
]);

/** Users call a tool by either of its names. This adds the runtime's name wherever they wrote the other one. */
export function runtimeToolNames(names: readonly string[]): string[] {
  const known = [...PRODUCT_TOOL_NAMES].flatMap(([own, product]) => (names.includes(product) ? own : []));
  return [...names, ...known];
}

/** The name by which the chat and the user's rules call a tool. Most tools have only one name. */
export function productToolName(name: string): string {
  return PRODUCT_TOOL_NAMES.get(name) ?? name;
}
