import type en from "#renderer/dialogs/server/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "command.server.switch": "切換伺服器",
  "dialog.server.list.title": "伺服器",
  "dialog.server.add.title": "新增伺服器",
  "dialog.server.edit.title": "編輯伺服器",
  "dialog.server.add.url": "位址",
  "dialog.server.add.placeholder": "http://localhost:4096",
  "dialog.server.add.name": "名稱",
  "dialog.server.add.namePlaceholder": "選填，如「實驗室工作站」",
  "dialog.server.add.username": "使用者名稱",
  "dialog.server.add.usernamePlaceholder": "預設為 kestrune",
  "dialog.server.add.password": "密碼",
  "dialog.server.add.passwordPlaceholder": "沒有可留空",
  "dialog.server.add.button": "新增伺服器",
  "dialog.server.add.checking": "正在連線…",
  "dialog.server.add.error": "無法連線到伺服器，請檢查位址、使用者名稱和密碼。",
  "dialog.server.preview.found": "已找到伺服器",
  "dialog.server.preview.missing": "此位址沒有回應",
  "dialog.server.notEncrypted": "這個連線沒有加密",
  "dialog.server.notEncrypted.advice":
    "網路上的其他人能讀到密碼和所有內容。更安全的做法是先執行 {{command}}，再新增 {{address}}。",
  "dialog.server.menu.edit": "編輯",
  "dialog.server.menu.default": "設為預設",
  "dialog.server.menu.defaultRemove": "取消預設",
  "dialog.server.menu.delete": "刪除",
  "dialog.server.edit.taken": "清單中已有使用此位址的伺服器。",
  "dialog.server.delete.title": "刪除這個伺服器？",
  "dialog.server.delete.description": "它的分頁會關閉，新對話中尚未傳送的內容會遺失。伺服器上的對話和檔案不受影響。",
  "dialog.server.delete.action": "刪除伺服器",
  "server.row.noUsername": "未設定使用者名稱",
  "server.health.success": "可以連線",
  "server.health.critical": "無法連線",
  "server.health.neutral": "正在檢查",
  "settings.section.server": "伺服器"
} satisfies Translation<typeof en>
