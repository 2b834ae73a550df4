import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/state/texts/en.ts"

export default {
  "prompt.agent.build": "执行",
  "prompt.agent.plan": "规划",
  "prompt.agent.build.note": "查资料、写作、改文件，直接完成任务",
  "prompt.agent.plan.note": "只查阅和思考，先给出方案，不改动文件",
  "prompt.agent.general": "通用助手",
  "prompt.agent.explore": "查找助手",
  "command.session.new": "新对话",
  "directory.error.invalidUrl": "这个地址没有指向有效的项目文件夹。",
  "toast.file.loadFailed.title": "无法读取文件",
  "toast.file.listFailed.title": "无法列出文件夹的内容",
  "notification.session.responseReady.title": "助手已回复",
  "notification.session.error.title": "对话出错",
  "notification.session.error.fallbackDescription": "助手未能完成回复。",
  "notification.permission.title": "需要你的许可",
  "notification.permission.description": "项目“{{projectName}}”中的“{{sessionTitle}}”正在等待你的许可。",
  "notification.question.title": "助手有问题要问你",
  "notification.question.description": "项目“{{projectName}}”中的“{{sessionTitle}}”正在等待你的回答。",
  "notification.action.goToSession": "查看对话",
  "session.header.open.finder": "访达",
  "session.header.open.fileExplorer": "文件资源管理器",
  "session.header.open.fileManager": "文件管理器",
  "session.header.reveal.finder": "在访达中显示",
  "session.header.reveal.fileExplorer": "在文件资源管理器中显示",
  "session.header.reveal.containingFolder": "打开所在文件夹",
  "session.page.openFailed": "无法打开文件或文件夹"
} satisfies Translation<typeof en>
