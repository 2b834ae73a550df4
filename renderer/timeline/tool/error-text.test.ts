/*
 * Checks how a stored failure is turned into a reason for the user and a body, using the Chinese
 * dictionary. It covers failures stored with a known reason, with none, and with an unknown one.
 */
import { expect, test } from "vitest"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { describeToolError } from "#renderer/timeline/tool/error-text.ts"

const chinese = await loadDictionary("zh")
const translator = createTranslator(
  () => chinese,
  () => "zh"
)
const refusal = "The user rejected permission to use this specific tool call"

test("an error shows the text for its reason, and below it the message for the model", () => {
  const error = "Exa Web Search: Request failed: getaddrinfo ENOTFOUND mcp.exa.ai"
  const described = describeToolError(translator, { error, reason: "network" })
  expect(described).toEqual({ reason: "连接失败，请检查网络", body: error, fullText: error })
})

// The third column is the expected body. Where a row leaves it out, the default parameter expects
// the whole error unchanged; an empty string expects no body at all.
test.each([
  ["Tool execution aborted", "已中断", ""],
  [`${refusal}.`, "已拒绝", ""],
  [`${refusal} with the following feedback: 先备份`, "已拒绝，你的意见已转告助手"],
  ["Error: read File not found: 第一章.tex", "找不到文件", "read File not found: 第一章.tex"],
  ["Unknown: FileSystem.open (/论文/一.md): ENOSPC: no space left on device", "磁盘已满，请腾出空间"],
  ["PermissionDenied: FileSystem.open (/论文/一.md): EACCES: permission denied", "没有访问权限"],
  ["Exa: something went wrong", "失败"],
  ["Error: ", "失败", ""]
])("the error %j was stored without a reason, and shows %j", (error, reason, body = error) => {
  // toMatchObject compares only the reason and the body, so fullText isn't checked here.
  expect(describeToolError(translator, { error })).toMatchObject({ reason, body })
  // A later version has stored a reason that this one doesn't know.
  expect(describeToolError(translator, { error, reason: "tooHeavy" })).toMatchObject({ reason, body })
})
