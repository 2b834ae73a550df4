import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/prompt/model/texts/en.ts"

export default {
  "dialog.model.select.title": "选择模型",
  "dialog.model.search.placeholder": "搜索模型",
  "dialog.model.empty": "没有匹配的模型",
  "dialog.model.manage": "管理模型",
  "command.provider.connect": "连接服务商",
  "model.tag.free": "免费",
  "model.tag.latest": "最新",
  "model.tag.noTools": "不会使用工具",
  "model.input.text": "文字",
  "model.input.image": "图片",
  "model.input.pdf": "PDF",
  "model.input.audio": "音频",
  "model.input.video": "视频",
  "model.tooltip.inputs": "可以读取{{inputs}}",
  "model.tooltip.reasoning": "回答前会先思考",
  "model.tooltip.context": "上下文上限 {{limit}} token"
} satisfies Translation<typeof en>
