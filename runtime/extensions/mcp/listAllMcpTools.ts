/** A faulty server may name a new cursor on every page, and the list would never end. */
const MOST_PAGES = 200;

/** Every tool of one server, page by page. */
export async function listAllMcpTools<Tool>(
  serverName: string,
  listTools: (params: { cursor?: string }) => Promise<{ tools: Tool[]; nextCursor?: string | undefined }>,
): Promise<Tool[]> {
  const tools: Tool[] = [];
  const cursors = new Set<string>();
  let page = await listTools({});
  for (;;) {
    tools.push(...page.tools);
    const cursor = page.nextCursor;
    if (!cursor) return tools;
    if (cursors.has(cursor)) throw new Error(`MCP tools/list returned a repeated cursor for ${serverName}`);
    if (cursors.add(cursor).size >= MOST_PAGES) {
      throw new Error(`MCP tools/list returned more than ${MOST_PAGES} pages for ${serverName}`);
    }
    page = await listTools({ cursor });
  }
}
