import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/source/texts/en.ts"

export default {
  "quorvel.latex.backHome": "返回 LaTeX 專案列表",
  "quorvel.latex.projectMissing": "這個專案已被刪除。它可能還在「我的文件」的垃圾桶裡。",
  "quorvel.latex.discard": "這個檔案有尚未儲存的修改，要捨棄修改並繼續嗎？",
  "quorvel.latex.diskFull": "磁碟空間不足，未能儲存。請清理磁碟後再試一次。",
  "quorvel.latex.saveFailed": "檔案還沒有儲存，你的修改仍在編輯器中。",
  "quorvel.latex.deletedDraft": "這個檔案已被刪除。你的修改仍在編輯器中，請複製出來，或從垃圾桶還原檔案。",
  "quorvel.latex.sharingRefused": "協作驗證失敗",
  "quorvel.latex.sharingNotStored": "協作內容暫時無法儲存",
  "quorvel.latex.pdfOutdated": "已編譯，但無法讀取新的 PDF（預覽最大支援 32 MB），預覽沒有更新。",
  "quorvel.latex.conflictTitle": "檔案有兩個不同的版本",
  "quorvel.latex.conflictDescription":
    "已儲存的內容與你的修改不一致。請選擇保留哪一份，另一份將被取代；決定之前不會儲存。",
  "quorvel.latex.conflictStanding": "檔案有兩個版本，選定前不會儲存或編譯。",
  "quorvel.latex.conflictDecide": "比較並選擇",
  "quorvel.latex.conflictStored": "已儲存的版本",
  "quorvel.latex.conflictLocal": "我的版本",
  "quorvel.latex.conflictLater": "稍後決定",
  "quorvel.latex.conflictTakeStored": "使用已儲存的版本",
  "quorvel.latex.conflictKeepLocal": "保留我的版本",
  "quorvel.latex.mainFileDeleteBlocked": "無法刪除主檔案，請先把另一個檔案設為主檔案。",
  "quorvel.latex.saveBeforeDelete": "請先儲存目前的檔案，再刪除。",
  "quorvel.latex.saveBeforeRename": "請先儲存目前的檔案，再重新命名。",
  "quorvel.latex.saveBeforeFiles": "請先完成輸入並儲存目前的檔案，再新增檔案。",
  "quorvel.latex.fileExists": "已有同名的檔案或資料夾。只有大小寫不同也算同名。",
  "quorvel.latex.invalidPath":
    "這個路徑無法使用。請輸入專案內的相對路徑（如 chapters/intro.tex），不要包含特殊字元，也不要用 Windows 保留的名稱（如 aux）。",
  "quorvel.latex.textExtension": "文字檔的新名稱須保留原本的副檔名，或使用 .tex、.bib、.sty、.cls、.txt 或 .md。",
  "quorvel.latex.assetExtension": "新名稱須保留原本的副檔名。",
  "quorvel.latex.renameIncomplete": "重新命名沒有得到確認，請核對檔案列表。",
  "quorvel.latex.restoreFailed": "無法還原檔案，原位置可能已有同名檔案。",
  "quorvel.latex.refreshFilesFailed": "上傳已結束，但檔案列表沒有重新整理。"
} satisfies Translation<typeof en>
