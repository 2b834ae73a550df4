/*
 * Gives the Simplified Chinese wording for the keys of the English table. Both imports are types,
 * so loading this table doesn't load the English one.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/canvas/texts/en.ts"

/**
 * The names in double braces are the same as in English, and only the words around them are
 * translated: "Missing files: {{files}}" becomes "缺少文件：{{files}}". "satisfies" checks the object
 * without widening its type.
 */
export default {
  "quorvel.latex.resizeSplit": "调整源码和 PDF 的比例",
  "quorvel.latex.opening": "正在打开…",
  "quorvel.latex.chooseFile": "从文件列表选择或新建一个文件",
  "quorvel.latex.assetReadonly": "这个文件不是文本，不能在这里编辑",
  "quorvel.latex.otherEncoding": "这个文件不是 UTF-8 编码，另存为 UTF-8 再上传后才能编辑",
  "quorvel.latex.assetNoPreview": "无法预览这个文件",
  "quorvel.latex.noPdf": "还没有 PDF",
  "quorvel.latex.missingFromPdf": "缺少文件：{{files}}",
  "quorvel.latex.missingFromFont": "字体缺字：{{characters}}",
  "quorvel.latex.undefinedReferences": "引用未找到：{{keys}}",
  "quorvel.latex.syncLocating": "正在定位源码…",
  "quorvel.latex.syncFailed": "无法定位源码，请重试。",
  "quorvel.latex.syncNotFound": "这里没有对应的源码。",
  "quorvel.latex.syncBbl": "参考文献是编译时生成的，请在 .bib 文件中修改。",
  "quorvel.latex.syncToc": "目录是编译时生成的，请在正文中修改标题。",
  "quorvel.latex.syncMissingFile": "这里来自 {{path}}，它不在项目中。",
  "quorvel.latex.syncPdfLocating": "正在定位到 PDF…",
  "quorvel.latex.syncPdfNeedCompile": "还没有 PDF，请先编译。",
  "quorvel.latex.syncPdfFailed": "无法定位到 PDF，请重试。",
  "quorvel.latex.syncPdfNotFound": "这一行在 PDF 中没有对应的内容。"
} satisfies Translation<typeof en>
