import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/artifact/texts/en.ts"

export default {
  "ui.message.collapse": "收起",
  "ui.message.expand": "展开",
  "ui.artifact.read": "已读取",
  "ui.artifact.read.pending": "正在读取…",
  "ui.artifact.read.text": "已读取文字",
  "ui.artifact.read.unseen": "助手看不到内容",
  "ui.artifact.write": "已写入",
  "ui.artifact.write.pending": "正在写入…",
  "ui.artifact.edit": "已编辑",
  "ui.artifact.edit.pending": "正在编辑…",
  "ui.artifact.generating": "完成后在这里预览。",
  "ui.artifact.preview": "预览",
  "ui.artifact.code": "源文件",
  "ui.artifact.changes": "改动",
  "ui.artifact.show": "显示预览",
  "ui.artifact.waiting": "这个网页可能带有脚本，在浏览器中运行时也许会联网。",
  "ui.artifact.wantsSites": "这个网页要访问以下网站，允许后也能向它们发送数据：",
  "ui.artifact.allowSites": "允许访问",
  "ui.artifact.refresh": "刷新",
  "ui.artifact.fullscreen": "全屏查看",
  "ui.artifact.openBeside": "在侧边栏打开",
  "ui.artifact.openInApp": "用默认应用打开",
  "ui.artifact.unavailable": "无法在这里预览这个文件。",
  "ui.artifact.cut": "其余内容请全屏查看。"
} satisfies Translation<typeof en>
