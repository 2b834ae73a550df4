/*
 * Gives the same texts in traditional Chinese, checked against the English table in the same way
 * as the simplified ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/review/texts/en.ts"

/**
 * The words differ from the simplified table, not just the characters: a file is 檔案 here and 文件
 * there, a folder 資料夾 and 文件夹, a USB stick 隨身碟 and U 盘. Converting the characters of a changed
 * text is therefore not enough; each table needs its own wording. The placeholder `{{reason}}` is
 * the same in both.
 */
export default {
  "session.review.mode": "檢視範圍",
  "session.review.mode.git": "未提交的變更",
  "session.review.mode.branch": "本分支的變更",
  "session.review.mode.turn": "助手最近的變更",
  "session.review.loadingChanges": "正在載入變更…",
  "session.review.loadFailed": "無法載入變更：{{reason}}",
  "session.review.fileFailed": "無法載入完整檔案：{{reason}}",
  "session.review.partial": "檔案後來又有變動，或無法完整讀取，只顯示變更附近的行。",
  "session.review.firstVersion.message": "第一個版本",
  "session.review.firstVersion.noGit": "這台電腦上還沒有 Git，請安裝後再試。",
  "session.review.firstVersion.notOneProject": "這個資料夾裡不止一個專案，請開啟論文所在的資料夾後再試。",
  "session.review.firstVersion.notWritable": "無法寫入這個資料夾。",
  "session.review.firstVersion.diskFull": "磁碟已滿，請騰出空間後再試。",
  "session.review.firstVersion.ownerUnsure":
    "這個資料夾屬於其他使用者，或在隨身碟、網路磁碟機上，Git 不會使用它。請把它複製到本機磁碟，再開啟複製後的資料夾。",
  "session.review.firstVersion.damaged": "這裡已經有 Git 儲存庫，但它已損壞或無法讀取。",
  "session.review.openFile": "開啟檔案",
  "session.review.status.added": "新增",
  "session.review.status.deleted": "已刪除",
  "session.review.status.modified": "已修改",
  "session.review.noLines": "無法逐行比較",
  "session.review.noLines.binary": "這不是純文字檔案，或者檔案太大。",
  "session.review.noLines.large": "這個檔案的變更太多，無法顯示。",
  "session.review.noLines.same": "檔案是空的，或只有權限變了。"
} satisfies Translation<typeof en>
