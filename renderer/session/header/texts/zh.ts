import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/header/texts/en.ts"

export default {
  "session.header.search.placeholder": "搜索 {{project}}",
  "session.header.searchFiles": "搜索文件",
  "session.header.openIn": "打开方式",
  "session.header.open.ariaLabel": "在 {{app}} 中打开",
  "session.header.open.menu": "选择打开方式",
  "session.header.open.copyPath": "复制路径",
  "command.review.toggle": "显示或隐藏侧面板",
  "command.fileTree.toggle": "显示或隐藏文件列表",
  "status.popover.trigger": "运行状态",
  "status.popover.loadFailed": "无法加载运行状态。",
  "status.tone.critical": "无法连接服务器",
  "status.tone.neutral": "正在检查",
  "status.tone.accent": "有服务需要登录",
  "status.tone.warning": "有服务出错",
  "status.tone.success": "一切正常"
} satisfies Translation<typeof en>
