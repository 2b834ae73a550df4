/*
 * Checks where and why the schema refuses a request, and that it lowers one excessive value
 * instead of refusing it. Each row of the table gives the path of the issue, the operations and a
 * part of the message.
 */
import { expect, test } from "vitest"
import { latexOperationsSchema } from "#desktop/cloud/latex/native-schema.ts"

const step = (operation: string, args: object = {}) => ({ operation, arguments: args })
const read = (args: object) => step("read_latex_file", args)
const create = step("create_latex_file", { path: "章节/结论.tex", content: "" })
const withdraw = (args: object) => step("withdraw_latex_pending_edits", args)
const UUID = "0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90"

test.each<[string, object[], string]>([
  ["1.arguments", [read({}), create], "读取与提交建议必须分开调用"],
  ["0.arguments", [withdraw({ batch_id: "native-1" }), create], "撤回必须独立调用"],
  ["0.arguments", [withdraw({})], "二选一"],
  ["0.arguments", [withdraw({ batch_id: "native-1", edit_ids: [UUID] })], "二选一"],
  ["0.arguments.end", [read({ start: 0, end: 0 })], "结束位置"],
  ["0.arguments", [read({ start: 0, end_line: 3 })], "不能混用"],
  ["0.arguments.end_line", [read({ start_line: 3, end_line: 2 })], "结束行号"],
  ["0.arguments", [step("locate_latex_pdf", { path: "a.tex", expected_version: 1, job_id: UUID })], "唯一原文或行号"],
  ["0.arguments.path", [read({ path: " ..\\a.tex" })], "相对路径"],
  ["0.arguments.match_id", [step("replace_latex_match", { match_id: "1", new_text: "" })], "不要自行构造"],
  ["0.arguments.max_chars", [read({ max_chars: 999 })], ""],
  ["0.arguments", [read({ file: "a.tex" })], ""],
  ["0.operation", [step("run_shell")], ""],
  ["", [], ""]
])("refused at %j: %j", (path, operations, message) => {
  // The expected list has one entry, so a second issue would fail the test too. In the first row,
  // for example, only the edit at index 1 is reported, not the read beside it.
  const issues = latexOperationsSchema.safeParse(operations).error?.issues
  expect(issues?.map((issue) => [issue.path.join("."), issue.message])).toEqual([
    [path, expect.stringContaining(message)]
  ])
})

test("a request for too many context lines is reduced, not refused", () => {
  const find = (context_lines: number) => [step("find_latex_text", { pattern: "方法", context_lines })]
  // Parsing returns the reduced value: 9 context lines come out as 5, just as if 5 had been asked
  // for.
  expect(latexOperationsSchema.parse(find(9))).toEqual(find(5))
})
