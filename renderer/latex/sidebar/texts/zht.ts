/*
 * Provides the Traditional Chinese texts for the keys that the English file defines. It is checked
 * by type against that file alone, not against the Simplified texts, so a change of wording there
 * has to be carried over by hand.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/sidebar/texts/en.ts"

/**
 * The names in double braces must stay as they are in English, because the components pass their
 * values under these names. Their position is free: a `count` of 2 in `uploadFailed` gives "2
 * 個未上傳".
 */
export default {
  "quorvel.latex.projectFiles": "專案檔案",
  "quorvel.latex.mainFile": "主檔案",
  "quorvel.latex.filterFiles": "篩選檔案",
  "quorvel.latex.noMatchingFiles": "沒有符合的檔案",
  "quorvel.latex.addFiles": "新增或上傳",
  "quorvel.latex.fileActions": "更多操作",
  "quorvel.latex.rename": "重新命名",
  "quorvel.latex.renamePath": "新路徑",
  "quorvel.latex.renameCancel": "取消",
  "quorvel.latex.deleteFile": "刪除檔案",
  "quorvel.latex.deleteFileDescription": "檔案會移到專案的垃圾桶，之後可以還原。",
  "quorvel.latex.setMain": "設為主檔案",
  "quorvel.latex.createFile": "新增檔案",
  "quorvel.latex.createFolder": "新增資料夾",
  "quorvel.latex.filePath": "檔案路徑",
  "quorvel.latex.folderName": "資料夾名稱",
  "quorvel.latex.uploadFiles": "上傳檔案",
  "quorvel.latex.uploadFolder": "上傳資料夾",
  "quorvel.latex.dropFiles": "拖入或選擇檔案",
  "quorvel.latex.uploadProgress": "上傳進度",
  "quorvel.latex.uploadSucceeded": "已上傳 {{count}} 個",
  "quorvel.latex.uploadFailed": "{{count}} 個未上傳",
  "quorvel.latex.uploadExists": "已有同名檔案，未覆寫。要取代，請先刪除舊檔案。",
  "quorvel.latex.uploadMainExists":
    "這是主檔案，未覆寫。要取代，請先重新命名舊檔案，再重新上傳，然後把新檔案設為主檔案。",
  "quorvel.latex.uploadInvalid": "專案不支援這個路徑",
  "quorvel.latex.uploadError": "無法上傳，請重試。",
  "quorvel.latex.uploadRetry": "重新上傳",
  "quorvel.latex.trash": "垃圾桶",
  "quorvel.latex.backToFiles": "返回專案檔案",
  "quorvel.latex.trashEmpty": "沒有已刪除的檔案",
  "quorvel.latex.trashExpires": "保留至 {{date}}",
  "quorvel.latex.trashMore": "顯示更多",
  "quorvel.latex.restoreFile": "還原"
} satisfies Translation<typeof en>
