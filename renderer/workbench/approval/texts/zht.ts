import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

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
  "quorvel.approval.confirmScope": "明顯無害的請求會替你允許，其餘仍等你決定。助手對 LaTeX 專案的修改會直接生效。",
  "quorvel.approval.confirmUsage": "請求由模型審閱，會產生少量用量。",
  "quorvel.approval.confirmHint": "可以隨時改回手動審批。",
  "quorvel.approval.noGateway": "沒有連接模型閘道，不會呼叫模型：只會替你允許檢視和修改開啟的 LaTeX 專案。",
  "quorvel.approval.noSession": "對話開始後生效。",
  "quorvel.approval.error": "無法變更審批方式，請重試。",
  "quorvel.approval.detailsLabel": "智慧審批說明",
  "quorvel.approval.capabilities": "檢視專案檔案、小幅修改、無害的命令和網頁操作會先經過審閱，符合你的要求才逐次允許。",
  "quorvel.approval.boundary": "金鑰和密碼、專案以外的檔案、會改變助手權限的設定，以及任何拿不準的請求，始終由你決定。",
  "quorvel.approval.history": "最近的審閱",
  "quorvel.approval.needsUser": "由你決定",
  "quorvel.approval.allowed": "已允許",
  "quorvel.approval.rejected": "已拒絕"
} satisfies Translation<typeof en>
