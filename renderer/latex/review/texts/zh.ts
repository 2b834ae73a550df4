/*
 * Gives the Simplified Chinese texts of the review, checked against the English ones at compile
 * time; English is imported as a type only and isn't loaded for it.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/review/texts/en.ts"

/**
 * The tests find buttons and messages by these words, for example "3 条修改建议" from the count text.
 * Chinese has one plural form, so there is only a text for `other`.
 */
export default {
  "quorvel.workspace.accept": "接受",
  "quorvel.workspace.reject": "拒绝",
  "quorvel.review.suggestion": "建议",
  "quorvel.review.current": "当前建议",
  "quorvel.review.conflict": "无法定位原文",
  "quorvel.review.conflictHint": "原文已改动或不止一处。请拒绝这条建议，或让助手重新修改。",
  "quorvel.review.conflictRefused": "有建议无法定位原文，本次未接受任何修改。请先拒绝那条建议。",
  "quorvel.review.saveFirst": "项目正在保存或编译，或有内容未能保存，请稍后再试。",
  "quorvel.review.partialReason": "部分建议未能处理：{{reason}}",
  "quorvel.review.bar": "修改建议",
  "quorvel.review.count.other": "{{count}} 条修改建议",
  "quorvel.review.previous": "上一条建议",
  "quorvel.review.next": "下一条建议",
  "quorvel.review.acceptAll": "全部接受",
  "quorvel.review.rejectAll": "全部拒绝",
  "quorvel.review.acceptBatch": "接受这组",
  "quorvel.review.rejectBatch": "拒绝这组",
  "quorvel.review.newFile": "新文件",
  "quorvel.review.previewing": "正在预览新文件 {{path}}",
  "quorvel.review.leavePreview": "退出预览",
  "quorvel.review.reload": "重新加载",
  "quorvel.pending.loadFailed": "无法加载修改建议。",
  "quorvel.pending.reviewUnconfirmed": "无法确认你的决定是否已生效，请重新加载后查看。",
  "quorvel.pending.syncFailed": "编辑器可能还没有显示最新结果，请重新加载。",
  "quorvel.pending.partial": "它们已失效，或已在别处处理。"
} satisfies Translation<typeof en>
