import { defineTexts } from "../language.ts";

export const drawnBlockTexts = defineTexts(
  {
    widget: { label: "图表", loading: "正在准备图表…", renderError: "图表无法显示：" },
    diagram: { label: "mermaid", name: "示意图", loading: "正在绘制…", renderError: "这张图画不出来：" },
    chartPlaceholder: "回答完成后显示图表",
    expand: "展开全部",
    collapse: "收起",
    fullScreen: "全屏查看",
    copyCode: "复制代码",
    copied: "已复制",
    viewCode: "查看代码",
    viewPreview: "查看预览",
    save: {
      action: "保存为图片",
      saved: "图片已保存",
      failed: "图片保存失败",
      captureFailed: "没能生成图片，请稍后再试。",
      svg: "SVG 图片",
      png: "PNG 图片",
    },
  },
  {
    widget: { label: "Widget", loading: "Preparing the widget…", renderError: "The widget cannot be shown:" },
    diagram: {
      label: "mermaid",
      name: "Diagram",
      loading: "Drawing…",
      renderError: "The diagram cannot be drawn:",
    },
    chartPlaceholder: "The chart appears when the answer is complete",
    expand: "Show all",
    collapse: "Show less",
    fullScreen: "Full screen",
    copyCode: "Copy code",
    copied: "Copied",
    viewCode: "View code",
    viewPreview: "View preview",
    save: {
      action: "Save as image",
      saved: "Image saved",
      failed: "The image was not saved",
      captureFailed: "No picture could be made. Please try again later.",
      svg: "SVG image",
      png: "PNG image",
    },
  },
);
