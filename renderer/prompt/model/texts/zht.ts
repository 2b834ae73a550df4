import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/model/texts/en.ts"

export default {
  "dialog.model.select.title": "選擇模型",
  "dialog.model.search.placeholder": "搜尋模型",
  "dialog.model.empty": "沒有符合的模型",
  "dialog.model.manage": "管理模型",
  "command.provider.connect": "連接供應商",
  "model.tag.free": "免費",
  "model.tag.latest": "最新",
  "model.tag.noTools": "不會使用工具",
  "model.input.text": "文字",
  "model.input.image": "圖片",
  "model.input.pdf": "PDF",
  "model.input.audio": "音訊",
  "model.input.video": "影片",
  "model.tooltip.inputs": "可以讀取{{inputs}}",
  "model.tooltip.reasoning": "回答前會先思考",
  "model.tooltip.context": "上下文上限 {{limit}} token"
} satisfies Translation<typeof en>
