import { defineTexts } from "../language.ts";
import { builtinSkillsInEnglish } from "./builtinSkills.ts";

export const skillMarketTexts = defineTexts(
  {
    install: "安装",
    installing: "安装中",
    installed: "已安装",
    update: "更新",
    downloads: "次下载",
    installs: "次安装",
    categoriesLabel: "技能分类",
    allCategories: "全部",
    catalogueLabel: "技能市场",
    sorts: {
      score: "综合排序",
      installs: "安装最多",
      stars: "收藏最多",
    },
    recommendedFailed: "推荐列表未能加载",
    catalogueFailed: "技能市场未能加载",
    detailFailed: "未能加载",
    noRecommendedList: "此安装没有配置推荐列表的地址",
    noCatalogue: "此安装没有配置技能市场的地址",
    security: "安全报告",
    noSecurityReport: "暂无",
    ownDescription: "TavoAgent 官方外贸获客技能，默认可用，无需安装。",
    categories: {
      客户开发: "客户开发",
      文档: "文档",
      可视化: "可视化",
      设计: "设计",
      开发: "开发",
    },
    templates: {
      "tavo-search-pro":
        "外贸人专属搜索引擎，通过国家、产品行业关键词精准检索，一键生成外贸企业列表。适用于 B2B 客户开发、采购商名单、企业信息搜索等场景。",
      "tavo-contact-pro":
        "通过企业名称、网址域名或领英号查询企业信息与关键决策人，辅助获取老板、采购等联系线索，适用于邮箱挖掘、精准联系人开发。",
      "tavo-sns-pro":
        "支持关键词正向搜索与域名/企业名称反查，定位 LinkedIn、Facebook、Twitter、Instagram 等主流社媒主页，适合社媒获客与触达前调研。",
      "tavo-customs-pro":
        "支持按 HS 编码、产品名称、采购商、供应商进行多维度贸易数据分析，辅助寻找海外采购商、供应商和进出口趋势。",
      "tavo-map-pro":
        "支持按城市、产品或行业关键词进行地图搜索，获取企业名称、地址、网站、电话、邮箱及社媒账号等本地商业线索。",
      docx: "创建、读取、编辑 Word 文档（.docx），支持格式化、模板、修订追踪等",
      pdf: "处理 PDF 文件，包括读取提取、合并拆分、填表、加密、OCR 等",
      pptx: "创建、读取、编辑演示文稿（.pptx），支持模板、幻灯片布局等",
      xlsx: "处理电子表格文件（.xlsx、.csv、.tsv），包括读取、编辑、公式、图表等",
      "mermaid-diagram":
        "用 Mermaid 语法生成流程图、架构图、序列图、ER 图、甘特图、状态图、思维导图等结构化图表",
      "algorithmic-art": "用创意编程生成算法艺术，支持随机种子和交互式调参",
      "canvas-design": "创建精美的视觉艺术作品，输出 .png 和 .pdf 格式",
      "frontend-design": "创建高品质、生产级的前端界面，避免泛 AI 风格",
      "brand-guidelines": "应用 Anthropic 官方品牌色彩和字体到各类设计产出物",
      "slack-gif-creator": "创建优化 Slack 使用的动画 GIF",
      "theme-factory": "为幻灯片、文档、网页等应用专业主题样式",
      "claude-api": "使用 Claude API 或 Anthropic SDK 构建应用",
      "mcp-builder": "创建高质量 MCP 服务器，集成外部 API 和服务",
      "web-artifacts-builder": "用组件框架、样式工具和现成组件库构建复杂的网页组件",
      "webapp-testing": "用浏览器自动化测试网页应用，可截图和查看日志",
      "skill-creator": "创建新技能、修改现有技能、运行评估测试",
    },
  },
  {
    install: "Install",
    installing: "Installing",
    installed: "Installed",
    update: "Update",
    downloads: "downloads",
    installs: "installs",
    categoriesLabel: "Skill categories",
    allCategories: "All",
    catalogueLabel: "Skill catalogue",
    sorts: {
      score: "Best match",
      installs: "Most installed",
      stars: "Most starred",
    },
    recommendedFailed: "The recommendations could not be loaded",
    catalogueFailed: "The catalogue could not be loaded",
    detailFailed: "This could not be loaded",
    noRecommendedList: "This installation has no address for further recommendations",
    noCatalogue: "This installation has no address for the skill catalogue",
    security: "Security reports",
    noSecurityReport: "None",
    ownDescription: "TavoAgent’s own skills for finding customers abroad. Always there, nothing to install.",
    categories: {
      客户开发: "Prospecting",
      文档: "Documents",
      可视化: "Visualisation",
      设计: "Design",
      开发: "Development",
    },
    templates: {
      "tavo-search-pro":
        "Finds companies by country and product keywords and lists them, for B2B prospecting, buyer lists and company research.",
      "tavo-contact-pro":
        "Looks up a company and its decision makers by name, domain or LinkedIn page, to reach owners and buyers by email.",
      "tavo-sns-pro":
        "Finds LinkedIn, Facebook, Twitter and Instagram pages by keyword, domain or company name, for research before outreach.",
      "tavo-customs-pro":
        "Analyses trade data by HS code, product, buyer or supplier, to find buyers, suppliers and trends.",
      "tavo-map-pro":
        "Searches maps by city, product or industry for local businesses, with address, website, phone, email and social accounts.",
      docx: builtinSkillsInEnglish.docx,
      pdf: builtinSkillsInEnglish.pdf,
      pptx: builtinSkillsInEnglish.pptx,
      xlsx: builtinSkillsInEnglish.xlsx,
      "mermaid-diagram": builtinSkillsInEnglish["mermaid-diagram"],
      "algorithmic-art": "Algorithmic art with seeded randomness and parameters to explore",
      "canvas-design": "Create visual artwork as .png and .pdf",
      "frontend-design": "Build production-grade interfaces that avoid the generic AI look",
      "brand-guidelines": "Apply Anthropic’s brand colours and type to designs",
      "slack-gif-creator": "Make animated GIFs for Slack",
      "theme-factory": "Give slides, documents and web pages a professional theme",
      "claude-api": "Build applications with the Claude API or the Anthropic SDK",
      "mcp-builder": "Build MCP servers for outside APIs and services",
      "web-artifacts-builder": "Build complex web components with a framework and a component kit",
      "webapp-testing": "Test web applications in an automated browser, with screenshots and logs",
      "skill-creator": builtinSkillsInEnglish["skill-creator"],
    },
  },
);
