/*
 * Checks how a file's type is found from its declared type, its name and its first bytes, how text
 * in other encodings becomes UTF-8, and which label a card shows. Each table holds one case per
 * row, with the expected result beside the input.
 */
import { expect, test } from "vitest"
import { typeLabel } from "#renderer/prompt/attachment/type-label.ts"
import { attachmentMime, toUtf8 } from "#renderer/prompt/attachment/type.ts"

/**
 * Makes 100 bytes, of which the first `count` are control characters and the others the letter A.
 * With 30 the share is exactly 0.3, which still passes as text, and 31 is just over the limit.
 */
const withControls = (count: number) => Array.from({ length: 100 }, (_, index) => (index < count ? 1 : 65))

// A single zero byte can't pass as text, so rows with `[0]` show what the name or the declared
// type decides alone. The last row is the opposite case: its content is readable markup, so it is
// sent as text although its name and declared type say Excel.
test.for<[string, string, number[], string | undefined]>([
  ["scan.PDF", "", [0], "application/pdf"],
  ["图.JPG", "application/octet-stream", [0], "image/jpeg"],
  ["x", "Image/PNG; q=1", [0], "image/png"],
  ["图.svg", "image/svg+xml", [0], "text/plain"],
  ["png", "", [0], undefined],
  ["empty", "", [], "text/plain"],
  ["UTF-16.tex", "", [0xff, 0xfe, 0x60, 0x4f, 0x0a, 0x00], "text/plain"],
  ["some controls", "", withControls(30), "text/plain"],
  ["more controls", "", withControls(31), undefined],
  ["旧稿.DOC", "application/msword", [0], "application/msword"],
  ["回归.doc", "application/msword", [...new TextEncoder().encode("{\\rtf1 x}")], "application/msword"],
  ["引文.xls", "application/vnd.ms-excel", [60, 116], "text/plain"]
])("the type of %s, declared as %j", async ([name, type, bytes, mime]) => {
  expect(await attachmentMime(new File([new Uint8Array(bytes)], name, { type }))).toBe(mime)
})

// Only one row passes a hint; the others leave it undefined, so the default of `toUtf8` applies.
// In the last row the final byte begins a character that never ends, and it must become one
// replacement character without spoiling the text before it.
test.for<[string, number[], string, "big5"?]>([
  ["UTF-8", [0xe4, 0xbd, 0xa0], "你"],
  ["GB18030", [0xc4, 0xe3, 0xba, 0xc3], "你好"],
  ["Big5", [0xa7, 0x41, 0xa6, 0x6e], "你好", "big5"],
  ["Big5 without a hint", [0xbf, 0xa4, 0xa5, 0xab, 0x2c, 0xa4, 0x48, 0xa4, 0x66], "縣市,人口"],
  [
    "EUC-KR",
    [0xc0, 0xcc, 0xb8, 0xa7, 0x2c, 0xbc, 0xba, 0xc0, 0xfb, 0x2c, 0xb1, 0xe8, 0xb9, 0xce, 0xbc, 0xf6],
    "이름,성적,김민수"
  ],
  ["UTF-16", [0xff, 0xfe, 0x60, 0x4f], "你"],
  ["Latin-1", [0x63, 0x61, 0x66, 0xe9, 0x20], "café "],
  ["cut UTF-8", [...new TextEncoder().encode("你好".repeat(6)), 0xe4], `${"你好".repeat(6)}\ufffd`]
])("text in %s is converted to readable UTF-8", async ([, bytes, text, chinese]) => {
  expect(await (await toUtf8(new Blob([new Uint8Array(bytes)]), chinese)).text()).toBe(text)
})

// The type wins over the name in the first row. In the second, the dot in the folder's name is
// ignored, and a name that only begins with a dot has no extension, so the fallback is shown.
test.for([
  ["a.txt", "application/pdf", "PDF"],
  ["论文/v1.2/.gitignore", "text/plain", "文件"],
  ["引言.TEX", "text/plain", "LaTeX"],
  ["数据.csv", "text/plain", "CSV"]
] as const)("the type on the card of %s", ([name, mime, label]) => {
  expect(typeLabel(name, mime, "文件")).toBe(label)
})
