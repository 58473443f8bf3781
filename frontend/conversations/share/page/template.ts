/**
 * Gives the exported page its skeleton, whose double-brace slots `conversationToHtml` fills. Both
 * libraries must come before the viewer script, which takes their globals as it starts, and the
 * scripts follow the elements that the viewer looks up by id.
 */
export const templateHtml = `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<title>{{TITLE}}</title>
<style>{{CSS}}</style>
</head>
<body>
<div class="page">
<header>
<img class="logo" src="{{LOGO}}" alt="Tavo">
<div>
<h1>{{TITLE}}</h1>
<p>{{DATE}} · <span id="message-count"></span> 条消息</p>
</div>
</header>
<main id="messages"></main>
<footer>由 TavoAgent 生成 · 对话导出{{SITE_LINK}}</footer>
</div>
<script id="session-data" type="application/json">{{SESSION_DATA}}</script>
<script>{{MARKDOWN_RENDERER}}</script>
<script>{{CODE_HIGHLIGHTER}}</script>
<script>{{VIEWER_SCRIPT}}</script>
</body>
</html>
`;
