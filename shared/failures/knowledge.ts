export const knowledgeFailures = {
  "knowledge.invalidTitle": ["页面标题包含非法字符", "A title can't contain \\ / : * ? \" < > |"],
  "knowledge.invalidCategory": [
    "页面类型包含非法字符",
    "A category's name can't contain \\ / : * ? \" < > |",
  ],
  "knowledge.invalidFileName": ["资料名称包含非法字符", "A file's name can't contain \\ / : * ? \" < > |"],
  "knowledge.invalidImportCategory": [
    "导入分类包含非法字符",
    "The category of an import can't contain \\ / : * ? \" < > |",
  ],
  "knowledge.nameTooLong": ["名称过长，请缩短", "This name is too long. Choose a shorter one"],
  "knowledge.reservedTitle": [
    "页面标题不能使用保留文件名：{title}",
    "The knowledge base keeps this title for a file of its own: {title}",
  ],
  "knowledge.reservedCategory": [
    "页面类型不能使用内部目录名",
    "The knowledge base keeps this name for itself. Choose another one",
  ],
  "knowledge.sourceCategory": [
    "「{type}」属于原始资料层，请将原件保存到 .raw/，再写入整理后的知识页面",
    "“{type}” is for source material, not for pages. Choose another category",
  ],
  "knowledge.nestedCategory": [
    "Wiki 分类只能是一级目录：{path}",
    "A category cannot lie inside another one: {path}",
  ],
  "knowledge.titleTaken": [
    "页面标题必须在整个 Wiki 中唯一：{title}",
    "Another page of the knowledge base has this title already: {title}",
  ],
  "knowledge.pageMissing": ["Wiki 页面不存在：{page}", "There is no such page: {page}"],
  "knowledge.noPage": ["Wiki 路径不能指向内部目录", "This is no page of the knowledge base"],
  "knowledge.busy": [
    "Wiki 写入锁等待超时：{key}",
    "Another program is writing to the knowledge base. Try again in a moment",
  ],
  "knowledge.frontMatterOpen": ["{source} 的 frontmatter 缺少结束标记", "The front matter has no end"],
  "knowledge.frontMatterUnreadable": [
    "{source} 的 frontmatter 必须是对象",
    "The front matter cannot be read",
  ],
  "knowledge.fieldMissing": [
    "{source} 的 frontmatter 缺少文本字段 {name}",
    "The front matter has no text for “{name}”",
  ],
  "knowledge.statusUnknown": ["{source} 的 status 无效", "The front matter has an unknown status"],
  "knowledge.wrongFolder": [
    "type={type} 与目录 {folder} 不一致",
    "The page says that it belongs to “{type}”, and lies in “{folder}”",
  ],
  "knowledge.summaryMissing": ["缺少摘要", "The summary is missing"],
  "knowledge.notIndexed": ["分类索引缺少页面", "The index of its category does not name it"],
  "knowledge.findingsFailed": [
    "{count} 个 Capture 已耗尽重试",
    "Material that could not be worked into pages: {count}",
  ],
  "memory.lessonChanged": [
    "学习记录已变更，请刷新后重试",
    "This lesson has changed meanwhile. Look at it again before you delete it",
  ],
} as const;
