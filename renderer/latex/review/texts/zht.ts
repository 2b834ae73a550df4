/*
 * Gives the Traditional Chinese texts of the review, which `satisfies` compares with the English
 * ones when the types are checked.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/review/texts/en.ts"

/**
 * The wording differs from the Simplified texts by more than its characters: a project is 專案 and
 * not 項目, a file 檔案 and not 文件, and suggestions are counted with 則 and not 條. A new text therefore
 * needs its own translation here.
 */
export default {
  "quorvel.workspace.accept": "接受",
  "quorvel.workspace.reject": "拒絕",
  "quorvel.review.suggestion": "建議",
  "quorvel.review.current": "目前建議",
  "quorvel.review.conflict": "無法定位原文",
  "quorvel.review.conflictHint": "原文已變更或不只一處。請拒絕這則建議，或請助手重新修改。",
  "quorvel.review.conflictRefused": "有建議無法定位原文，這次未接受任何修改。請先拒絕那則建議。",
  "quorvel.review.saveFirst": "專案正在儲存或編譯，或有內容未能儲存，請稍後再試。",
  "quorvel.review.partialReason": "部分建議未能處理：{{reason}}",
  "quorvel.review.bar": "修改建議",
  "quorvel.review.count.other": "{{count}} 則修改建議",
  "quorvel.review.previous": "上一則建議",
  "quorvel.review.next": "下一則建議",
  "quorvel.review.acceptAll": "全部接受",
  "quorvel.review.rejectAll": "全部拒絕",
  "quorvel.review.acceptBatch": "接受這組",
  "quorvel.review.rejectBatch": "拒絕這組",
  "quorvel.review.newFile": "新檔案",
  "quorvel.review.previewing": "正在預覽新檔案 {{path}}",
  "quorvel.review.leavePreview": "離開預覽",
  "quorvel.review.reload": "重新載入",
  "quorvel.pending.loadFailed": "無法載入修改建議。",
  "quorvel.pending.reviewUnconfirmed": "無法確認你的決定是否已生效，請重新載入後查看。",
  "quorvel.pending.syncFailed": "編輯器可能還沒有顯示最新結果，請重新載入。",
  "quorvel.pending.partial": "它們已失效，或已在別處處理。"
} satisfies Translation<typeof en>
