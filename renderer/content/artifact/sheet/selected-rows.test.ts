import { expect, test } from "vitest"
import { crossOut } from "#common/document/text-marks.ts"
import { copySelectedRows } from "#renderer/content/artifact/sheet/selected-rows.ts"

test("copied cells stay in their rows and columns, and crossed-out ones remain so", () => {
  const rows = [["前测", "", "后测"], ["甲组", "第一行\n第二行", crossOut("5")], ["乙组"]]
  const spans = new Map([
    ["0:0", 2],
    ["0:1", 0]
  ])
  const everything = new StaticRange({
    startContainer: document.body,
    startOffset: 0,
    endContainer: document.body,
    endOffset: 0
  })
  const { text, table } = copySelectedRows({ name: "", cut: false, rows, spans }, 3, everything)!
  expect(text).toBe("前测\t\t后测\n甲组\t第一行 第二行\t5\n乙组\t\t")
  expect(Array.from(table.rows, (row) => row.innerHTML)).toEqual([
    '<td colspan="2">前测</td><td>后测</td>',
    "<td>甲组</td><td>第一行\n第二行</td><td><s>5</s></td>",
    "<td>乙组</td><td></td><td></td>"
  ])
})
