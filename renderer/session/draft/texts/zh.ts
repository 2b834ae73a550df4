/*
 * Supplies the Simplified Chinese texts for drafts, readiness messages and commands, under the
 * keys of the English table. That table is imported only as a type, so loading this one doesn't
 * load the English texts.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

/**
 * `satisfies` checks the table against the English one but keeps the type inferred for it.
 * `{{branch}}` marks a slot for a value and must stay as it is, although the brackets around it
 * are Chinese.
 */
export default {
  "quorvel.research.eyebrow": "学术写作助手",
  "quorvel.research.title": "今天，从哪一段写起？",
  "quorvel.research.description": "查文献、理思路、改稿子。从一个问题或一份草稿开始都可以。",
  "quorvel.research.directions": "可以这样开始",
  "quorvel.research.example1": "梳理一个方向近五年的文献",
  "quorvel.research.example2": "把我的提纲写成论文引言",
  "quorvel.research.example3": "检查稿件的公式与引用",
  "quorvel.mode.managed": "不使用项目",
  "quorvel.sessions.connecting": "正在连接…",
  "quorvel.sessions.preparing": "正在准备对话…",
  "quorvel.sessions.error.login": "请先登录，再开始对话。",
  "quorvel.sessions.error.network": "无法连接，请检查网络。",
  "quorvel.sessions.error.timeout": "准备对话超时，你输入的内容还在。",
  "quorvel.sessions.error.service": "无法准备对话，你输入的内容还在。",
  "quorvel.sessions.error.locked": "另一个程序正在使用登录信息，请稍后重试。",
  "quorvel.sessions.error.account-changed": "账号已切换，请重试。",
  "session.new.project.search": "搜索项目",
  "session.new.project.clear": "清除搜索",
  "session.new.project.add": "打开文件夹…",
  "session.new.project.new": "选择项目文件夹",
  "session.new.project.noMatch": "没有匹配的项目",
  "session.new.git.none": "未使用 Git",
  "session.new.worktree.main": "主工作区",
  "session.new.worktree.mainWithBranch": "主工作区（{{branch}}）",
  "session.new.worktree.create": "新建工作区",
  "command.category.project": "项目",
  "command.category.view": "视图",
  "command.input.focus": "转到输入框",
  "command.palette": "命令面板"
} satisfies Translation<typeof en>
