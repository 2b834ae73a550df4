import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/terminal/texts/en.ts"

export default {
  "command.category.terminal": "終端機",
  "command.terminal.new": "新增終端機",
  "command.terminal.toggle": "顯示或隱藏終端機",
  "command.terminal.next": "下一個終端機",
  "command.terminal.previous": "上一個終端機",
  "terminal.title": "終端機",
  "terminal.title.numbered": "終端機 {{number}}",
  "terminal.name": "終端機名稱",
  "terminal.input": "終端機輸入",
  "terminal.loading": "正在開啟終端機…",
  "terminal.close": "關閉終端機",
  "terminal.hide": "隱藏終端機",
  "terminal.startFailed": "無法開啟終端機。{{reason}}",
  "terminal.renameFailed": "無法重新命名終端機。{{reason}}",
  "terminal.textLost": "終端機未連線，剛才的輸入沒有送出。",
  "terminal.reconnecting": "正在重新連線，此時的輸入不會送出。",
  "terminal.reconnecting.refused": "{{reason}}正在重新連線，此時的輸入不會送出。",
  "terminal.fileElsewhere": "這個檔案在「{{computer}}」上，無法在這台電腦開啟。",
  "terminal.gone": "這個終端機已結束。",
  "terminal.connectTicket.csrfError": "伺服器不允許此頁面連線。",
  "terminal.connectTicket.statusError": "伺服器傳回狀態 {{status}}。"
} satisfies Translation<typeof en>
