/*
 * Checks how `showTypedCommand` rewrites a command's parts in place: each test passes an `output`
 * object, then compares its replaced `parts` with the expected ones.
 */
import { expect, test } from "vitest"
import type { RequestPart } from "#common/records/message.ts"
import { showTypedCommand } from "#desktop/plugin/command.ts"

const file = (filename: string): RequestPart => ({
  type: "file",
  mime: "text/plain",
  url: `file:///${filename}`,
  filename
})

test("a slash command is shown as it was typed, with its mentions and comments, and the model gets its prompt once", () => {
  // The blank line inside the comment must not split it into two notes.
  const comment = "The user made the following comment regarding line 3 of 引言.md: 太长\n\n分两段"
  const former = "The user selected the following text, which is no longer in 引言.md as it was:\n\n旧"
  const sent = { command: "润色", arguments: `按 @文献/样式.txt 改\n\n语气平实\n\n${comment}\n\n${former}` }
  const prompt = `Improve the text.\n\n${sent.arguments}`
  // Offsets 90 to 91 lie beyond the 24 characters of the shown text, so a source that was kept
  // would fail the comparison.
  const misplaced = { type: "file", path: "", text: { value: "@", start: 90, end: 91 } } as const
  const output = {
    parts: [
      { type: "text", text: prompt },
      { ...file("样式.txt"), source: misplaced },
      { ...file("图表.md"), source: misplaced }
    ] as readonly RequestPart[]
  }
  showTypedCommand(sent, output)
  // The file name is found at 10 and the "@" before it at 6, so the mention ends at 10 + 6 = 16.
  // 图表.md is not mentioned and loses its source.
  expect(output.parts).toEqual([
    { type: "text", text: "/润色 按 @文献/样式.txt 改\n\n语气平实" },
    { type: "text", text: prompt, synthetic: true },
    {
      ...file("样式.txt"),
      source: { type: "file", path: "file:///样式.txt", text: { value: "@文献/样式.txt", start: 6, end: 16 } }
    },
    file("图表.md"),
    { type: "text", text: comment, synthetic: true, ignored: true }
  ])
})

test.each([
  ["", "/init"],
  ["The user made the following comment regarding this file of a.md: 好", "/init"]
])("the arguments %j are shown as %s", (typed, shown) => {
  const output: { parts: readonly RequestPart[] } = { parts: [] }
  showTypedCommand({ command: "init", arguments: typed }, output)
  // Without typed text, trimming removes the space after the command's name.
  expect(output.parts[0]).toEqual({ type: "text", text: shown })
})
