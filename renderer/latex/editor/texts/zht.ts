/*
 * Gives the Traditional Chinese wording of the LaTeX editor's interface, checked against a type
 * that is built from the English texts and erased at run time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/editor/texts/en.ts"

/**
 * Here 檔案 is a file and 文件 a document, whereas the Simplified texts use 文件 for a file. Converting
 * the characters alone would mix up the two.
 */
export default {
  "quorvel.latex.editorLoading": "正在載入編輯器…",
  "quorvel.latex.editorFailed": "無法載入編輯器。",
  "quorvel.latex.search": "尋找",
  "quorvel.latex.replace": "取代",
  "quorvel.latex.all": "全部取代",
  "quorvel.latex.previous": "上一個",
  "quorvel.latex.next": "下一個",
  "quorvel.latex.quoteSelection": "加入對話",
  "quorvel.latex.lineError": "編譯錯誤",
  "quorvel.latex.lostBehindPercent": "% 後面的文字不會出現在 PDF 裡。百分號要寫成 \\%。",
  "quorvel.latex.lackingCharacter":
    "這個檔案的編碼 {{encoding}} 中沒有這個字元：{{character}}。PDF 裡顯示不出來，請改用 LaTeX 命令，或把文件宣告的編碼改為 utf8。"
} satisfies Translation<typeof en>
