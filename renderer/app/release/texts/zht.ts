/*
 * Gives the texts about updates, licences and the introduction of tabs in Traditional Chinese, as
 * one flat object from key to text. The English texts are imported only as a type, so they shape
 * the check below without being loaded at run time.
 */
import type en from "#renderer/app/release/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * `satisfies` compares the object with the English texts and still keeps its own type. Keep
 * `{{version}}` untouched when rewording, because it marks where the version goes.
 */
export default {
  "quorvel.update.install": "結束並更新",
  "quorvel.update.nextLaunch": "也可以稍後再說，結束時會自動安裝",
  "quorvel.update.check": "檢查更新",
  "quorvel.update.version": "Quorvel {{version}}",
  "quorvel.update.notes": "更新內容",
  "quorvel.update.disabled": "這個版本不會自動更新",
  "quorvel.update.checking": "正在檢查更新…",
  "quorvel.update.upToDate": "已是最新版本",
  "quorvel.update.available": "Quorvel {{version}} 已發布",
  "quorvel.update.downloading": "正在下載更新…",
  "quorvel.update.ready": "更新已下載，可以安裝",
  "settings.general.row.releaseNotes.title": "更新說明",
  "settings.general.row.releaseNotes.description": "有新版本時顯示更新內容",
  "quorvel.licences.title": "開源授權",
  "quorvel.licences.description": "Quorvel 使用的軟體、字型與圖示",
  "quorvel.licences.show": "檢視",
  "quorvel.licences.hide": "收起",
  "quorvel.licences.failed": "無法讀取授權文字。",
  "help.tabs.toast.ariaLabel": "分頁介紹",
  "help.tabs.toast.dismiss": "不再顯示",
  "help.tabs.date": "本版新功能",
  "help.tabs.title": "對話現在以分頁開啟",
  "help.tabs.description": "同時進行多個對話，在視窗頂端隨時切換。",
  "help.tabs.introduction": "一邊修改論文，一邊讓助手在另一個分頁裡查文獻。",
  "help.tabs.sessions": "每個對話都有自己的分頁。圖示表示所屬專案；助手工作時圖示會轉動，需要你查看時會出現圓點。",
  "help.tabs.organize": "拖曳分頁可以調整順序，按兩下可以重新命名對話。",
  "help.tabs.persistence": "重新啟動後，分頁和未傳送的文字都還在。關閉分頁不會刪除對話。",
  "help.tabs.worktrees": "不同專案、不同工作區的分頁可以並排開啟。把游標停在分頁上，就能看到它所在的資料夾。"
} satisfies Translation<typeof en>
