import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { mergeTexts } from "#server/project/git/merge.ts"

const bytes = (text: string, encoding: BufferEncoding = "utf8") => Buffer.from(text, encoding)
/** "引言", "正文", "结论" and "致谢" in the old encoding of Chinese texts. */
const [intro, main, end, thanks] = ["d2fdd1d4", "d5fdcec4", "bde1c2db", "d6c2d0bb"].map((hex) =>
  bytes(hex, "hex").toString("latin1")
)

it.live.each<[string, readonly [base: Buffer, one: Buffer, other: Buffer], Buffer | undefined]>([
  [
    "changes of different lines, with their line ends, byte-order mark and missing last one",
    [bytes("\uFEFF一\r\n二\r\n三"), bytes("\uFEFF一!\r\n二\r\n三"), bytes("\uFEFF一\r\n二\r\n三!")],
    bytes("\uFEFF一!\r\n二\r\n三!")
  ],
  [
    "texts in GBK",
    [
      bytes(`${intro}\n${main}\n${end}\n`, "latin1"),
      bytes(`${thanks}\n${main}\n${end}\n`, "latin1"),
      bytes(`${intro}\n${main}\n${end}\n${thanks}\n`, "latin1")
    ],
    bytes(`${thanks}\n${main}\n${end}\n${thanks}\n`, "latin1")
  ],
  ["no changes of the same line", [bytes("一\n"), bytes("二\n"), bytes("三\n")], undefined],
  [
    "no UTF-16, where half a character can look like a line end",
    ["上下上\n", "下下上\n", "上下下\n"].map((text) => bytes(`\uFEFF${text}`, "utf16le")) as never,
    undefined
  ]
])("merges %s", ([, [base, one, other], merged]) =>
  Effect.map(mergeTexts(base, one, other), (found) => assert.deepStrictEqual(found, merged))
)
