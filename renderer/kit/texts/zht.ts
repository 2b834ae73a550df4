/*
 * Holds the traditional Chinese texts under the keys of the English file, from which it imports
 * only the type.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

/**
 * `satisfies` checks the keys against the English ones. The key names under `common.key.` have no
 * entry here.
 */
export default {
  "ui.common.dismiss": "關閉",
  "ui.common.close": "關閉",
  "ui.common.clear": "清除",
  "ui.message.copy": "複製",
  "ui.scrollView.ariaLabel": "可捲動的內容",
  "common.cancel": "取消",
  "common.close": "關閉",
  "common.save": "儲存",
  "common.saving": "正在儲存…",
  "common.delete": "刪除",
  "common.rename": "重新命名",
  "common.retry": "重試",
  "common.loading": "正在載入…",
  "common.open": "開啟",
  "common.edit": "編輯",
  "common.default": "預設",
  "common.dismiss": "略過",
  "common.requestFailed": "請求失敗",
  "common.moreOptions": "更多選項",
  "common.goBack": "返回"
} satisfies Translation<typeof en>
