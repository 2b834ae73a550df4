/*
 * Builds small old Office files in memory and checks what the readers get from them: the parts of
 * a document, the titles and texts of slides, and the cells of sheets as lines that begin with a
 * cell address. Documents and slides come from shared helpers, workbooks from the spreadsheet
 * package, and some have bytes overwritten before they are read. The last tests cover files that
 * must be refused and workbooks that are encrypted without a password of the user.
 */
import { utils, write } from "@e965/xlsx"
import { expect, test } from "vitest"
import { documentText } from "#common/document/office.ts"
import { sheetTexts } from "#common/document/sheets.ts"
import { readOldDocument } from "#common/old-office/old-document.ts"
import { readOldSlides } from "#common/old-office/old-slides.ts"
import { containerOf, docOf, pptOf } from "#test/office.ts"

const xlsOf = (rows: unknown[][], bookType: "biff5" | "biff8") =>
  Buffer.from(write(utils.book_new(utils.aoa_to_sheet(rows), "Sheet1"), { type: "array", bookType }))

/** A file as Chinese versions of Excel 95 have written it, in the encoding of the system. */
function excel95() {
  const file = xlsOf([["NAME", 92.5]], "biff5")
  // Four bytes replace four, the two characters 姓名 in GBK, so no length in the file has to change.
  file.set(Buffer.from("d0d5c3fb", "hex"), file.indexOf("NAME"))
  // The header of the code page's record: type 0x0042 and length 2, both with the low byte first.
  // The value follows 4 bytes behind its start.
  const codePage = file.indexOf("42000200", "hex")
  file.writeUInt16LE(936, codePage + 4)
  return file
}

test("the text of a document keeps its quotes, tables and comments", async () => {
  const file = docOf({ body: "“绿地”——综述\r年份\x07任务\x07\r", comments: "导师：重写\r" })
  expect(await readOldDocument(file)).toMatchObject({ body: "“绿地”——综述\n年份\t任务\t\n", comments: "导师：重写" })
})

test("the formulas and hyphens of a document aren't lost", async () => {
  // The second field also has an empty result. The third only embeds an object, so its code holds
  // no formula to read and the placeholder is expected.
  const formulas = "10\x13 EQ \\s\\up5(−5) \x15, \x13eq \\f(1,2)\x14\x15, \x13 EMBED Equation.3 \x14\x01\x15"
  const file = docOf({ body: `${formulas}, 5\x1e6, ab\x1fc \x13 PAGE \x147\x15\r` })
  expect(await readOldDocument(file)).toMatchObject({ body: "10^{-5}, $\\frac{1}{2}$, $…$, 5-6, abc 7\n" })
})

test("only deletions and hidden text of a document are left out, not what has a colour or wide spacing", async () => {
  // Each format is a property's code, low byte first, and its value. For 标红 the code is 0x6860,
  // whose upper three bits are 3, so four bytes of value follow.
  const formats = {
    删去: [0x00, 0x08, 1],
    隐藏: [0x3c, 0x08, 1],
    标红: [0x60, 0x68, 255, 0, 0, 0],
    加宽: [0x40, 0x88, 21, 0]
  }
  expect(await readOldDocument(docOf({ body: "保留删去隐藏标红与加宽\r", formats }))).toMatchObject({
    body: "保留标红与加宽\n"
  })
})

test("crossed-out and raised text of a document is marked, its symbols are read, and its notes stay complete", async () => {
  // The first passage spans a line end and the start of a field, so its marks must close and open
  // again around them. The value of x is 0xfff8, or -8 half points, which lowers it, while 整行 is
  // raised by 8 but fills its line and gets no mark.
  const formats = {
    "旧值 12\r第二\x13 PAGE ": [0x37, 0x08, 1],
    再删: [0x53, 0x2a, 1],
    不删: [0x37, 0x08, 0],
    "-3": [0x48, 0x2a, 1],
    "(": [0x09, 0x6a, 0, 0, 0x6d, 0xf0],
    x: [0x45, 0x48, 0xf8, 0xff],
    整行: [0x45, 0x48, 8, 0]
  }
  const body = "样本旧值 12\r第二\x13 PAGE \x147\x15，再删不删10-3 (g COx\r整行\r"
  // Marks make the body longer, so the comment is complete only if the boundaries of the parts are
  // counted again.
  expect(await documentText(docOf({ body, comments: "导师：重写\r", formats }), true)).toBe(
    "样本~~旧值 12~~\n~~第二~~7，~~再删~~不删10^{-3} μg CO_x\n整行\n\n[Comments]\n导师：重写"
  )
})

test("slides are read in order, in the version that was saved last", () => {
  expect(readOldSlides(pptOf([["组会", "进展\r问题"], ["结果"]]))).toEqual([
    { title: "组会", texts: ["进展\n问题"] },
    { title: "结果", texts: [] }
  ])
})

test("an empty title of a slide counts in the outline, from which the other texts are taken", () => {
  // The numbers refer to texts of the outline. If the empty one at 0 were dropped, 1 would no
  // longer find "样本 126".
  expect(readOldSlides(pptOf([[0, 1, "手写"], ["结果"]], ["", "样本 126"]))).toEqual([
    { title: "", texts: ["样本 126", "手写"] },
    { title: "结果", texts: [] }
  ])
})

test.for([
  ["Excel 97", xlsOf([["姓名", 92.5]], "biff8")],
  ["Excel 95", excel95()],
  ["a literature database", "<table><tr><td>姓名</td><td>92.5</td></tr></table>"]
] as const)("the cells of a table by %s", async ([, file]) => {
  expect(await sheetTexts(file)).toEqual([{ title: "Sheet1", range: "A1:B1", text: "A1\t姓名\t92.5" }])
})

test("the crossed-out cells of an old workbook are marked", async () => {
  // The bytes 31001a00 are a record's header, type 0x0031 and length 26. Behind these 4 bytes come
  // 2 for the height, hence the 6.
  const file = xlsOf([["样本", 12]], "biff8")
  // The flags of its only font.
  file[file.indexOf("31001a00", "hex") + 6] = 8
  expect(await sheetTexts(file)).toMatchObject([{ text: "A1\t~~样本~~\t~~12~~" }])
})

test("a formula that was saved without its result is shown itself", async () => {
  const sheet = utils.aoa_to_sheet([["平均", 0, 3]])
  // A cell of type "z" has no value, so only the formula is left to show.
  sheet["B1"] = { t: "z", f: "AVERAGE(B2:B5)" }
  const file = write(utils.book_new(sheet, "表"), { type: "buffer", bookType: "xlsx" })
  expect(await sheetTexts(file)).toEqual([{ title: "表", range: "A1:C1", text: "A1\t平均\t=AVERAGE(B2:B5)\t3" }])
})

test.for<[string, (file: Uint8Array) => unknown, Uint8Array, string]>([
  ["a document with a password", readOldDocument, docOf({ body: "密", isLocked: true }), "password"],
  ["a newer file with a password", sheetTexts, containerOf({ EncryptedPackage: new Uint8Array(9) }), "password"],
  ["a damaged document", readOldDocument, docOf({ body: "稿" }).slice(0, 600), "legacy"],
  [
    "damaged slides",
    readOldSlides,
    containerOf({ "Current User": new Uint8Array(9), "PowerPoint Document": new Uint8Array(9) }),
    "legacy"
  ],
  ["something else", sheetTexts, containerOf({ Other: new Uint8Array(9) }), "legacy"]
])("%s is refused", async ([, read, file, reason]) => {
  // The async wrapper turns errors that a reader throws at once, as `readOldSlides` does, into
  // rejections like those of the others.
  await expect(async () => read(file)).rejects.toThrow(reason)
})

test.for([
  [
    "before 2002",
    "CQgQAAAGBQAAAM0HAAAAAAYAAAAvADYAAQABAAEAAAECAwQFBgcICQoLDA0OD1erHFeCMFwgqpLlczsmWrFjFz1xnH9BXNe2NbGns7lkQgACAKELhQAMAHsAAACSH3aOpQhoU/wADwA8iTlgTjft+b7RP9iEI28KAAAACQgQAAAGEAAAAM0HAAAAAAYAAAD9AAoAA1TdrpJA/WbGTwMCDgASZ7xvtRK3zrdnIKOoEAoAAAA="
  ],
  [
    "since 2002",
    "CQgQAAAGBQAAAM0HAAAAAAYAAAAvAHIAAQACAAIABAAAACgAAAAEAAAAAAAAAAFoAAAEgAAAgAAAAAEAAAAAAAAAAAAAAFIAQwA0AAAAEAAAAAABAgMEBQYHCAkKCwwNDg/2cvDHh06Ogz19O5uRoSsrFAAAAL34iD8eboprfmhLZhsW4xVZNESrQgACAE1xhQAMALcAAADs5ZeqjlJjV/wADwAl/Wd+nlO4A1fjV+vDjAkKAAAACQgQAAAGEAAAAM0HAAAAAAYAAAD9AAoAWWLhFjkWnhNE5gMCDgCJ9T7x6U31stsxPrJN5AoAAAA="
  ]
])("a workbook that Excel opens without asking for its password is read: encrypted %s", async ([, stream]) => {
  const file = containerOf({ Workbook: Buffer.from(stream!, "base64") })
  expect(await sheetTexts(file)).toMatchObject([{ title: "样地", text: "A1\t绿地\t27.5" }])
})
