import { defineTexts } from "../language.ts";

export interface TemplateTexts {
  /** The first line is shown on the template's card. */
  description: string;
  /** How to prepare the server. A web address in it becomes a link, which ends at the next space. */
  setupHint?: string;
  /** Labels for the server's arguments, by their position. `options` has the original labels as its keys. */
  args?: Record<number, { label: string; options?: Record<string, string> }>;
  envVars?: Record<string, string>;
}

/** Descriptions of the MCP server templates, by the template's id. */
export const mcpTemplateTexts = defineTexts(
  {
    excel: {
      description: "读写 Excel 表格\n读取和填写单元格与公式，新建工作表和表格，适合整理报价单和订单。",
    },
    markitdown: {
      description: "把文档转成文字\n将 PDF、Word、PowerPoint、Excel 和网页转成 Markdown，方便助手阅读。",
      setupHint: "需要先安装 uv： https://docs.astral.sh/uv/",
    },
    "antv-chart": {
      description: "用数据画图表\n生成折线图、柱状图、漏斗图、地图等二十多种图表。",
      setupHint: "图表由 AntV 的在线服务绘制，作图的数据会发送给它。",
    },
    firecrawl: {
      description: "抓取网站内容\n抓取单个页面或整个网站并提取结构化信息，适合调研客户官网和产品目录。",
      setupHint: "在这里创建 API Key： https://www.firecrawl.dev/app/api-keys",
      envVars: { FIRECRAWL_API_KEY: "API Key" },
    },
    perplexity: {
      description: "联网问答与深度调研\n给出带来源的回答，适合了解市场、法规和竞争对手。",
      setupHint: "在这里创建 API Key： https://www.perplexity.ai/account/api",
      envVars: { PERPLEXITY_API_KEY: "API Key" },
    },
    playwright: {
      description: "自动操作网页\n在单独的浏览器窗口中打开页面、点击和填写表单。",
      args: { 3: { label: "使用的浏览器" } },
    },
    "chrome-devtools": {
      description: "检查网站的速度与错误\n查看加载性能、网络请求和控制台消息，适合排查独立站的问题。",
      setupHint: "需要已安装 Chrome。",
    },
    lark: {
      description: "飞书消息、文档与多维表格\n通过飞书开放平台发消息、读文档、读写多维表格。",
      setupHint: "创建一个企业自建应用，并开通所需的权限： https://open.feishu.cn/app",
      args: { 5: { label: "版本", options: { Feishu: "飞书", Lark: "Lark（国际版）" } } },
      envVars: { APP_ID: "App ID", APP_SECRET: "App Secret" },
    },
    notion: {
      description: "Notion 页面与数据库\n搜索、读取和编辑页面与数据库。",
      setupHint: "创建一个内部集成，再把要用的页面共享给它： https://www.notion.so/profile/integrations",
      envVars: { NOTION_TOKEN: "集成密钥" },
    },
    slack: {
      description: "读取 Slack 消息\n查看频道、会话记录并搜索消息。",
      setupHint: "创建一个 Slack 应用，并复制它的用户令牌： https://api.slack.com/apps",
      envVars: { SLACK_MCP_XOXP_TOKEN: "用户令牌（xoxp-…）" },
    },
    stripe: {
      description: "Stripe 收款与发票\n查询客户和付款，创建发票与付款链接。",
      setupHint: "建议使用只含所需权限的受限密钥： https://dashboard.stripe.com/apikeys",
      envVars: { STRIPE_SECRET_KEY: "密钥" },
    },
    n8n: {
      description: "搭建 n8n 自动化流程\n查阅节点，创建、校验和管理你的工作流。",
      setupHint: "在 n8n 的“Settings → n8n API”中创建 API Key。",
      envVars: { N8N_API_URL: "n8n 的地址", N8N_API_KEY: "API Key" },
    },
  },
  {
    excel: {
      description:
        "Read and write Excel workbooks\nCells, formulas, sheets and tables: for offers and orders.",
    },
    markitdown: {
      description:
        "Turn documents into text\nPDF, Word, PowerPoint, Excel and web pages become Markdown for the assistant.",
      setupHint: "It needs uv: https://docs.astral.sh/uv/",
    },
    "antv-chart": {
      description: "Draw charts from data\nLines, bars, funnels, maps and some twenty other kinds.",
      setupHint: "AntV's online service draws the charts, and gets their data.",
    },
    firecrawl: {
      description:
        "Read whole websites\nFetches a page or a site and extracts its facts: for a buyer's site or catalogue.",
      setupHint: "Create an API key here: https://www.firecrawl.dev/app/api-keys",
      envVars: { FIRECRAWL_API_KEY: "API key" },
    },
    perplexity: {
      description: "Research on the web\nAnswers with their sources, about markets, rules and competitors.",
      setupHint: "Create an API key here: https://www.perplexity.ai/account/api",
      envVars: { PERPLEXITY_API_KEY: "API key" },
    },
    playwright: {
      description:
        "Work in web pages\nOpens pages, clicks and fills in forms, in a browser window of its own.",
      args: { 3: { label: "Browser" } },
    },
    "chrome-devtools": {
      description:
        "Check a site's speed and errors\nLoading times, requests and console messages: for your own shop.",
      setupHint: "Chrome must be installed.",
    },
    lark: {
      description:
        "Feishu messages, documents and bases\nSends messages, reads documents, reads and writes bases.",
      setupHint: "Create a custom app and give it the permissions it needs: https://open.feishu.cn/app",
      args: { 5: { label: "Edition", options: { Feishu: "Feishu (China)", Lark: "Lark (international)" } } },
      envVars: { APP_ID: "App ID", APP_SECRET: "App secret" },
    },
    notion: {
      description: "Notion pages and databases\nSearches, reads and edits them.",
      setupHint:
        "Create an internal integration and share your pages with it: https://www.notion.so/profile/integrations",
      envVars: { NOTION_TOKEN: "Integration secret" },
    },
    slack: {
      description: "Read Slack messages\nChannels, their history, and search.",
      setupHint: "Create a Slack app and copy its user token: https://api.slack.com/apps",
      envVars: { SLACK_MCP_XOXP_TOKEN: "User token (xoxp-…)" },
    },
    stripe: {
      description:
        "Stripe payments and invoices\nLooks up customers and payments, creates invoices and payment links.",
      setupHint:
        "Best use a restricted key with no more rights than it needs: https://dashboard.stripe.com/apikeys",
      envVars: { STRIPE_SECRET_KEY: "Secret key" },
    },
    n8n: {
      description: "Build n8n workflows\nLooks up nodes; creates, checks and manages your workflows.",
      setupHint: "Create an API key in n8n under “Settings → n8n API”.",
      envVars: { N8N_API_URL: "Address of your n8n", N8N_API_KEY: "API key" },
    },
  },
);
