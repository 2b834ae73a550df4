/*
 * Gives the Simplified Chinese wording of the LaTeX editor's interface, under the keys of the
 * English texts. Both imports are types only, so this module doesn't load the English wording.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/editor/texts/en.ts"

/**
 * The placeholders {{encoding}} and {{character}} keep their English names, though their place in
 * the sentence may differ.
 */
export default {
  "quorvel.latex.editorLoading": "正在加载编辑器…",
  "quorvel.latex.editorFailed": "无法加载编辑器。",
  "quorvel.latex.search": "查找",
  "quorvel.latex.replace": "替换",
  "quorvel.latex.all": "全部替换",
  "quorvel.latex.previous": "上一个",
  "quorvel.latex.next": "下一个",
  "quorvel.latex.quoteSelection": "添加到对话",
  "quorvel.latex.lineError": "编译错误",
  "quorvel.latex.lostBehindPercent": "% 后面的文字不会出现在 PDF 里。百分号要写成 \\%。",
  "quorvel.latex.lackingCharacter":
    "这个文件的编码 {{encoding}} 中没有这个字符：{{character}}。PDF 里显示不出来，请改用 LaTeX 命令，或把文档声明的编码改为 utf8。"
} satisfies Translation<typeof en>
