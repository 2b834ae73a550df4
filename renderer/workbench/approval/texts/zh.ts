/*
 * Supplies the simplified Chinese wording under the same keys as the English table. Both imports
 * are types only and vanish when compiled, so loading this table doesn't load the English one.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/approval/texts/en.ts"

/**
 * `satisfies` checks the object against the type derived from the English table while the export
 * keeps its own inferred type. An annotation would give it the type Translation instead.
 */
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
  "quorvel.approval.confirmScope":
    "阅读、检索和提出修改建议本来就不需要许可。开启后，LaTeX 项目的修改建议会直接生效，不再等你接受。",
  "quorvel.approval.confirmUsage": "其他请求由模型审阅，会产生少量用量：明显无害的替你允许，其余仍等你决定。",
  "quorvel.approval.confirmHint": "可以随时改回手动审批。",
  "quorvel.approval.noGateway": "没有连接模型网关，不会调用模型：其他请求仍由你决定。",
  "quorvel.approval.noSession": "对话开始后生效。",
  "quorvel.approval.error": "无法更改审批方式，请重试。",
  "quorvel.approval.detailsLabel": "智能审批说明",
  "quorvel.approval.capabilities": "命令、网页操作等请求会先经过审阅，明显无害且符合你的要求，才逐次允许。",
  "quorvel.approval.boundary": "密钥和密码、项目以外的文件、会改变助手权限的设置，以及任何拿不准的请求，始终由你决定。",
  "quorvel.approval.history": "最近的审阅",
  "quorvel.approval.needsUser": "由你决定",
  "quorvel.approval.allowed": "已允许",
  "quorvel.approval.rejected": "已拒绝"
} satisfies Translation<typeof en>
