/*
 * Holds the simplified Chinese texts under the keys of the English file, from which it imports
 * only the type.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

/**
 * `satisfies` checks the keys against the English ones. The key names under `common.key.` have no
 * entry here.
 */
export default {
  "ui.common.dismiss": "关闭",
  "ui.common.close": "关闭",
  "ui.common.clear": "清除",
  "ui.message.copy": "复制",
  "ui.scrollView.ariaLabel": "可滚动的内容",
  "common.cancel": "取消",
  "common.close": "关闭",
  "common.save": "保存",
  "common.saving": "正在保存…",
  "common.delete": "删除",
  "common.rename": "重命名",
  "common.retry": "重试",
  "common.loading": "正在加载…",
  "common.open": "打开",
  "common.edit": "编辑",
  "common.default": "默认",
  "common.dismiss": "忽略",
  "common.requestFailed": "请求失败",
  "common.moreOptions": "更多选项",
  "common.goBack": "返回"
} satisfies Translation<typeof en>
