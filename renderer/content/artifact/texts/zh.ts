import type en from "#renderer/content/artifact/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "quorvel.artifact.title": "文件预览",
  "quorvel.artifact.preview": "预览",
  "quorvel.artifact.source": "源码",
  "quorvel.artifact.zoomIn": "放大",
  "quorvel.artifact.zoomOut": "缩小",
  "quorvel.artifact.previous": "上一页",
  "quorvel.artifact.next": "下一页",
  "quorvel.artifact.loading": "正在生成预览…",
  "quorvel.artifact.size": "文件太大，无法预览，请用其他应用打开。",
  "quorvel.artifact.error": "无法预览此文件，它可能已损坏或格式不受支持。",
  "quorvel.artifact.legacy": "无法读取这份旧格式文件，请用 Office 或 WPS 打开，另存为 .docx、.xlsx 或 .pptx。",
  "quorvel.artifact.password": "文件设有密码，请用其他应用打开。",
  "quorvel.artifact.archiveHint": "显示条目总数和前 1000 个名称，不会解压",
  "quorvel.artifact.documentHint": "阅读视图，版式与原文件不同",
  "quorvel.artifact.textOnlyHint": "旧格式文件只显示文字和表格，图片和版式请用 Office 或 WPS 查看",
  "quorvel.artifact.mediaHint": "如果无法播放，请用其他播放器打开",
  "quorvel.artifact.eitherEncoding": "不能确定这个文件的编码。现在按 {{encoding}} 显示，也可能是 {{other}}",
  "quorvel.artifact.uncertainEncoding": "不能确定这个文件的编码。现在按 {{encoding}} 显示，文字可能有误",
  "quorvel.artifact.sheets": "工作表",
  "quorvel.artifact.hidden": "在文件中已隐藏",
  "quorvel.artifact.emptySheet": "这张工作表是空的",
  "quorvel.artifact.sheetCut": "仅显示前 {{rows}} 行、前 {{columns}} 列"
} satisfies Translation<typeof en>
