import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default {
  "quorvel.approval.manualLabel": "手动审批",
  "quorvel.approval.smartLabel": "智能审批",
  "quorvel.approval.autoLabel": "自动允许",
  "quorvel.approval.reviewingShort": "正在审阅",
  "quorvel.approval.settingsTitle": "审批方式",
  "quorvel.approval.sessionOnly": "仅对这个对话有效",
  "quorvel.approval.manualHint": "每个请求都由你决定",
  "quorvel.approval.confirmEnable": "确认开启智能审批",
  "quorvel.approval.saving": "正在保存…",
  "quorvel.approval.confirmScope": "明显无害的请求会替你允许，其余仍等你决定。助手对 LaTeX 项目的修改会直接生效。",
  "quorvel.approval.confirmUsage": "请求由模型审阅，会产生少量用量。",
  "quorvel.approval.confirmHint": "可以随时改回手动审批。",
  "quorvel.approval.noGateway": "没有连接模型网关，不会调用模型：只会替你允许查看和修改打开的 LaTeX 项目。",
  "quorvel.approval.noSession": "对话开始后生效。",
  "quorvel.approval.error": "无法更改审批方式，请重试。",
  "quorvel.approval.detailsLabel": "智能审批说明",
  "quorvel.approval.capabilities": "查看项目文件、小幅修改、无害的命令和网页操作会先经过审阅，符合你的要求才逐次允许。",
  "quorvel.approval.boundary": "密钥和密码、项目以外的文件、会改变助手权限的设置，以及任何拿不准的请求，始终由你决定。",
  "quorvel.approval.history": "最近的审阅",
  "quorvel.approval.needsUser": "由你决定",
  "quorvel.approval.allowed": "已允许",
  "quorvel.approval.rejected": "已拒绝"
} satisfies Translation<typeof en>
