/*
 * Supplies the Traditional Chinese texts under the keys of the English ones, which are imported as
 * a type only and so are not loaded at run time.
 */
import type en from "#renderer/content/review/panel/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The wording differs from the Simplified texts in more than the characters: 檔案 stands where they
 * have 文件, and 儲存 where they have 保存. Converting those character by character would therefore not
 * give these texts.
 */
export default {
  "ui.sessionReviewV2.previousFile": "上一個檔案",
  "ui.sessionReviewV2.nextFile": "下一個檔案",
  "ui.sessionReviewV2.expandMode": "未變更的行",
  "ui.sessionReviewV2.showAllLines": "顯示所有行",
  "ui.sessionReviewV2.hideNonDiffLines": "只看變更",
  "ui.sessionReviewV2.diffView": "比較方式",
  "ui.sessionReviewV2.unifiedDiff": "單欄比較",
  "ui.sessionReviewV2.splitDiff": "並排比較",
  "ui.sessionReviewV2.filterFiles": "篩選檔案",
  "ui.sessionReviewV2.noMatch": "沒有符合的檔案",
  "ui.sessionReviewV2.toggleSidebar": "顯示或隱藏檔案清單",
  "ui.sessionReviewV2.empty.changes.title": "還沒有變更",
  "ui.sessionReviewV2.empty.changes.description": "檔案有變動後，可以在這裡逐行檢視和註解。",
  "ui.sessionReviewV2.empty.noGit.title": "要保留檔案的各個版本嗎？",
  "ui.sessionReviewV2.empty.noGit.description":
    "儲存第一個版本後，這裡會顯示此後的所有變更。以後可以讓助手儲存新版本，或找回舊版本。檔案保持原樣，版本只存在這台電腦上（用 Git 儲存，不含超過 100 MB 的檔案）。",
  "ui.sessionReviewV2.empty.noGit.action": "儲存第一個版本",
  "ui.sessionReviewV2.empty.noGit.actionLoading": "正在儲存…",
  "ui.sessionReviewV2.empty.turn.title": "助手還沒有變更檔案",
  "ui.sessionReviewV2.empty.unrecorded.title": "沒有記錄助手最近的變更",
  "ui.sessionReviewV2.empty.unrecorded.description": "檔案可能有變更，但當時沒有儲存資料夾的快照，無法在這裡比對。"
} satisfies Translation<typeof en>
