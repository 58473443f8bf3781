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

/** Any other tool keeps its name. */
export function productToolName(name: string): string {
  return PRODUCT_TOOL_NAMES.get(name) ?? name;
}
