/*
 * Supplies the traditional Chinese wording under the same keys as the English table. It is a full
 * table of its own and takes nothing from the simplified one, so a changed sentence has to be
 * edited in both.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/approval/texts/en.ts"

/**
 * The check at the end of this object is made against the English table and not the simplified
 * one, so the two Chinese tables can't reveal differences between each other.
 */
export default {
  "quorvel.approval.manualLabel": "手動審批",
  "quorvel.approval.smartLabel": "智慧審批",
  "quorvel.approval.autoLabel": "自動允許",
  "quorvel.approval.reviewingShort": "正在審閱",
  "quorvel.approval.settingsTitle": "審批方式",
  "quorvel.approval.sessionOnly": "僅對這個對話有效",
  "quorvel.approval.manualHint": "每個請求都由你決定",
  "quorvel.approval.confirmEnable": "確認開啟智慧審批",
  "quorvel.approval.saving": "正在儲存…",
  "quorvel.approval.confirmScope":
    "閱讀、檢索和提出修改建議本來就不需要許可。開啟後，LaTeX 專案的修改建議會直接生效，不再等你接受。",
  "quorvel.approval.confirmUsage": "其他請求由模型審閱，會產生少量用量：明顯無害的替你允許，其餘仍等你決定。",
  "quorvel.approval.confirmHint": "可以隨時改回手動審批。",
  "quorvel.approval.noGateway": "沒有連接模型閘道，不會呼叫模型：其他請求仍由你決定。",
  "quorvel.approval.noSession": "對話開始後生效。",
  "quorvel.approval.error": "無法變更審批方式，請重試。",
  "quorvel.approval.detailsLabel": "智慧審批說明",
  "quorvel.approval.capabilities": "命令、網頁操作等請求會先經過審閱，明顯無害且符合你的要求，才逐次允許。",
  "quorvel.approval.boundary": "金鑰和密碼、專案以外的檔案、會改變助手權限的設定，以及任何拿不準的請求，始終由你決定。",
  "quorvel.approval.history": "最近的審閱",
  "quorvel.approval.needsUser": "由你決定",
  "quorvel.approval.allowed": "已允許",
  "quorvel.approval.rejected": "已拒絕"
} satisfies Translation<typeof en>
