import { expect, test } from "vitest"
import { readDocument } from "#common/document/read.ts"
import { FIRST_ANNOTATION, pdfOf } from "#test/pdf.ts"

/** Reads a page for the assistant, and for the library. */
async function textsOf(lines: readonly string[], annotations: readonly string[]) {
  const file = pdfOf([lines], { annotations })
  const read = async (withRemarks: boolean) => (await readDocument("稿.pdf", file, { withRemarks })).pages[0]?.text
  return [await read(true), await read(false)]
}

/** The place of some characters of a line, each of which is 12 points wide. */
function placeOf(line: number, from: number, to: number) {
  const bottom = 697 - 16 * line
  return { left: 50 + 12 * from, right: 50 + 12 * to, bottom, top: bottom + 14 }
}

const utf16 = (text: string) => `<feff${Buffer.from(text, "utf16le").swap16().toString("hex")}>`

function at(...place: Parameters<typeof placeOf>) {
  const { left, right, bottom, top } = placeOf(...place)
  return `/Rect[${left} ${bottom} ${right} ${top}]`
}

const field = (type: string, entries: string, ...place: Parameters<typeof placeOf>) =>
  `/Subtype/Widget/FT/${type}${entries}${at(...place)}`

const remark = (subtype: string, author: string, text: string, ...place: Parameters<typeof placeOf>) =>
  `/Subtype/${subtype}/F 4/T ${author}/Contents ${text}${at(...place)}`

function mark(subtype: string, author: string, text: string, ...places: Parameters<typeof placeOf>[]) {
  const corners = places.map((place) => {
    const { left, right, bottom, top } = placeOf(...place)
    return `${left} ${top} ${right} ${top} ${left} ${bottom} ${right} ${bottom}`
  })
  return `/Subtype/${subtype}/F 4/T ${author}/Contents ${text}/Rect[0 0 600 800]/QuadPoints[${corners.join(" ")}]`
}

test("what was filled into a form stands beside its label, in the library too", async () => {
  const states = (state: string) => `/AS/${state}/AP<</N<</Yes 3 0 R/Off 3 0 R>>>>`
  const signature = `/V<</ByteRange[0 9 20 9]/Contents<00>/Name ${utf16("王小明")}/M(D:20240315101500+08'00')>>`
  const texts = await textsOf(
    ["姓名：", "日期：____年__月", "□ 同意 □ 不同意", "学历：", "签名：", "编号：007", "意见："],
    [
      field("Tx", `/V ${utf16("王小明")}`, 0, 3, 9),
      field("Tx", "/V(2024)", 1, 3, 7),
      field("Tx", "/V(3)", 1, 8, 10),
      field("Btn", states("Yes"), 2, 0, 1),
      field("Btn", states("Off"), 2, 5, 6),
      field("Ch", `/V(2)/Opt[[(1)${utf16("本科")}][(2)${utf16("硕士")}]]`, 3, 3, 9),
      field("Sig", signature, 4, 3, 9),
      field("Tx", "/V(007)", 5, 3, 6),
      field("Tx", `/F 2/V ${utf16("隐藏")}`, 6, 3, 9),
      field("Tx", "/Ff 8192/V(secret)", 6, 3, 9),
      field("Tx", "/V()", 6, 3, 9)
    ]
  )
  const expected = [
    "姓名： 王小明",
    "日期： 2024 年 3 月",
    "☑ 同意 ☐ 不同意",
    "学历： 硕士",
    "签名： [Digital signature, 王小明, 2024-03-15]",
    "编号：007 意见："
  ].join("\n")
  expect(texts).toEqual([expected, expected])
})

test("the entries of a table keep their columns", async () => {
  const rows = ["日期　　　　　入睡　　　　　醒来", "3月1日", "3月2日"].map((line) => line.replaceAll("　", " "))
  const entries = [
    field("Tx", "/V(23:10)", 1, 7, 12),
    field("Tx", "/V(06:50)", 1, 14, 19),
    field("Tx", "/V(07:00)", 2, 14, 19)
  ]
  const [text] = await textsOf(rows, entries)
  expect(text).toBe("日期\t入睡\t醒来\n3月1日\t23:10\t06:50\n3月2日\t\t07:00")
})

test("remarks are read in their places, with authors and replies, but not taken for text by the library", async () => {
  const teacher = utf16("陈老师")
  const reply = `/IRT ${FIRST_ANNOTATION} 0 R`
  const lines = ["绿地能够显著降低周围", "的温度，作用较大。", "大体一致"]
  const [text, ownText] = await textsOf(lines, [
    mark("Highlight", teacher, utf16("多少度？\r请写明"), [0, 4, 10], [1, 0, 3]),
    remark("Text", "(J\\374rgen)", "(2.7 K)", 0, 0, 1) + reply,
    remark("Text", teacher, "(Accepted)", 0, 0, 1) + `${reply}/State(Accepted)/StateModel(Review)`,
    remark("Caret", teacher, utf16("降温"), 1, 4, 4),
    mark("StrikeOut", teacher, "()", [2, 0, 4]),
    remark("Text", teacher, utf16("与谁？"), 2, 30, 31)
  ])
  expect(text).toBe(
    "绿地能够{==显著降低周围的温度==}{>>陈老师: 多少度？ 请写明<<}{>>Jürgen: 2.7 K<<}，{>>陈老师: 降温<<}作用较大。" +
      "{--大体一致--}{>>陈老师: 与谁？<<}"
  )
  expect(ownText).toBe("绿地能够显著降低周围的温度，作用较大。大体一致")
})

test("of a scan, the remarks are read, and it still counts as one", async () => {
  const file = pdfOf([[], []], { annotations: [remark("Text", utf16("陈老师"), utf16("看不清"), 0, 0, 1)] })
  const { pages, scanned } = await readDocument("扫描.pdf", file, { withRemarks: true })
  expect([pages.map(({ text }) => text), scanned]).toEqual([
    ["{>>陈老师: 看不清<<}", ""],
    [1, 2]
  ])
  await expect(readDocument("扫描.pdf", file)).rejects.toMatchObject({ flaw: "scan" })
})
