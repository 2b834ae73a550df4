import { expect, test } from "vitest"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { describeToolError } from "#renderer/timeline/tool/error-text.ts"

const chinese = await loadDictionary("zh")
const translator = createTranslator(
  () => chinese,
  () => "zh"
)

test.each([
  ["Tool execution aborted", "已中断", ""],
  ["The user rejected permission to use this specific tool call.", "已拒绝", ""],
  [
    "The user rejected permission to use this specific tool call with the following feedback: 先备份",
    "已拒绝",
    "The user rejected permission to use this specific tool call with the following feedback: 先备份"
  ],
  ["Error: File not found: 第一章.tex", "找不到文件", "第一章.tex"],
  [
    "The text of /县志.pdf can't be read. It is a scan: its pages are pictures.",
    "是扫描件，没有文字",
    "The text of /县志.pdf can't be read. It is a scan: its pages are pictures."
  ],
  ["工具参数不符合要求，未执行任何操作：document_id: 无效输入", "参数有误", ""]
])("the error %j shows a translated reason, and below it only what the reason doesn't say", (error, reason, body) => {
  expect(describeToolError(translator, "edit", error)).toMatchObject({ reason, body })
})
