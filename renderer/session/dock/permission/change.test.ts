/*
 * Checks which part of each removed or added line is marked as changed, with undefined where no
 * range is set.
 */
import { expect, test } from "vitest"
import { changeLines } from "#renderer/session/dock/permission/change.ts"

test.for<[string[], (string | undefined)[]]>([
  [
    ["-采用固定效应模型", "+采用空间滞后模型"],
    ["固定效应", "空间滞后"]
  ],
  [
    ["-好好", "+好好好"],
    ["", "好"]
  ],
  [
    ["-姓𠮷的", "+姓𠮶的"],
    ["𠮷", "𠮶"]
  ],
  [
    ["-甲", "+乙"],
    [undefined, undefined]
  ],
  [
    ["-甲一", "+甲二", "+甲三"],
    [undefined, undefined, undefined]
  ]
])("the highlighted changes in %j are %j", ([lines, expected]) => {
  // The @@ line is needed, because changeLines skips marked lines that come before it.
  const shown = changeLines(["--- a", "+++ a", "@@ -1 +1 @@", ...lines].join("\n"))
  expect(
    shown.map(({ text, changedRange }) => changedRange && text.slice(changedRange.start, changedRange.end))
  ).toEqual(expected)
})
