import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default {
  "quorvel.latex.editorLoading": "正在載入編輯器…",
  "quorvel.latex.editorFailed": "無法載入編輯器。",
  "quorvel.latex.search": "尋找",
  "quorvel.latex.replace": "取代",
  "quorvel.latex.all": "全部取代",
  "quorvel.latex.previous": "上一個",
  "quorvel.latex.next": "下一個",
  "quorvel.latex.quoteSelection": "加入對話",
  "quorvel.latex.lineError": "編譯錯誤"
} satisfies Translation<typeof en>
