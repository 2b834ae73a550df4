import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { encodeText } from "#common/encoding/encode.ts"
import type { OldEncoding } from "#common/encoding/encoding.ts"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { decode, encode, newFile, type TextFormat } from "#server/tool/file/text.ts"

const gb = (...bytes: readonly number[]) => Buffer.from(bytes)
/** "论文" and a line break in GBK. */
const paper = gb(0xc2, 0xdb, 0xce, 0xc4, 0x0d, 0x0a)

describe("a text file", () => {
  it.effect.each<[string, Uint8Array, string, Partial<TextFormat>]>([
    ["UTF-8", Buffer.from("论文 é\n"), "论文 é\n", {}],
    ["UTF-8 with the character for unknown ones", Buffer.from("p � .05\n"), "p � .05\n", {}],
    [
      "UTF-8 with a byte-order mark",
      Buffer.from("\uFEFF论文\r\n结论\r\n"),
      "论文\n结论\n",
      { bom: true, lineEnding: "\r\n" }
    ],
    ["UTF-16", Buffer.from("\uFEFF论文\n", "utf16le"), "论文\n", { encoding: "utf-16le", bom: true }],
    ["big-endian UTF-16", Buffer.from("\uFEFFa\n", "utf16le").swap16(), "a\n", { encoding: "utf-16be", bom: true }],
    [
      "UTF-16 without a mark",
      Buffer.from("年龄,性别\r\n", "utf16le"),
      "年龄,性别\n",
      { encoding: "utf-16le", lineEnding: "\r\n" }
    ],
    [
      "English UTF-16 without a mark",
      Buffer.from("Age,Sex\n", "utf16le").swap16(),
      "Age,Sex\n",
      { encoding: "utf-16be" }
    ],
    ["GBK that is valid UTF-8 by chance", gb(0xd5, 0xaa, 0xd2, 0xaa), "摘要", { encoding: "gb18030" }],
    ["GBK", paper, "论文\n", { encoding: "gb18030", lineEnding: "\r\n" }],
    [
      "GBK with the euro sign of Chinese Windows",
      Buffer.concat([encodeGb18030("论文的价格为 "), Buffer.from([0x80]), encodeGb18030("5。\n")]),
      "论文的价格为 €5。\n",
      { encoding: "gbk" }
    ],
    [
      "GBK after a long English beginning",
      Buffer.concat([Buffer.alloc(200_000, "a"), paper]),
      `${"a".repeat(200_000)}论文\n`,
      { encoding: "gb18030", lineEnding: "\r\n" }
    ],
    [
      "Big5",
      Buffer.from("b2c4a454b3b9aabab5b2bdd7a147b35ca55cbb5ca451a4ca0a", "hex"),
      "第三章的結論：許功蓋十卅\n",
      { encoding: "big5" }
    ],
    ["Windows-1252", Buffer.from("caf\xe9 \x93x\x94\n", "latin1"), "café “x”\n", { encoding: "windows-1252" }],
    ["UTF-8 with mixed line endings", Buffer.from("a\r\nb\nc"), "a\r\nb\nc", {}],
    ["UTF-8 with a stray carriage return", Buffer.from("a\r\r\nb\r\n"), "a\r\r\nb\r\n", {}],
    ["an empty file", Buffer.from(""), "", {}]
  ])("is read and written back without a change: %s", ([, bytes, text, format]) =>
    Effect.gen(function* () {
      const file = yield* decode(bytes)
      assert.strictEqual(file.text, text)
      assert.deepStrictEqual(file.format, { ...newFile, ...format })
      assert.isTrue(Buffer.from(bytes).equals(yield* encode(file.text, file.format)))
    })
  )

  it.effect.each<[OldEncoding, string]>([
    ["gb18030", "温度(℃),长度(μm)\n25,3\n"],
    ["gb18030", "材料,镍钴锰酸锂\n"],
    ["big5", "姓名,成績\n張偉,92\n"],
    ["big5", "時間,電壓\n"],
    ["shift_jis", "名前,点数\n田中,92\n"],
    ["shift_jis", "サンプル,ﾃﾞｰﾀ\n"],
    ["shift_jis", "ｵﾝﾄﾞ,ｼﾂﾄﾞ\n25,60\n"],
    ["euc-jp", "年度,サンプル\n"],
    ["euc-kr", "이름,성적\n김민수,92\n"],
    ["windows-1251", "Город,Население\nМосква,12\n"],
    ["koi8-r", "Город,Население\nМосква,12\n"],
    ["ibm866", "Город,Население\nМосква,12\n"],
    ["windows-1253", "Έτος,Θερμοκρασία\n"],
    ["windows-1254", "Şehir,Nüfus\nİstanbul,15\nDoğu Anadolu,6\n"],
    ["windows-1250", "Miasto,Ludność\nŁódź,672\nGdańsk,470\n"],
    ["windows-1252", "T (°C),Length (µm)\n25,3\n"],
    ["windows-1252", "résumé"],
    ["windows-1252", "Année,Température\nété,25 ± 3\n"]
  ])("is recognised by a few words: %s, %s", ([encoding, text]) =>
    Effect.gen(function* () {
      const bytes = encodeText(text, encoding)
      const file = yield* decode(bytes)
      assert.deepStrictEqual(file, { text, format: { ...newFile, encoding } })
      assert.isTrue(bytes.equals(yield* encode(file.text, file.format)))
    })
  )

  it.effect("encodes new text with the encoding and line endings of the file", () =>
    Effect.gen(function* () {
      const { format } = yield* decode(paper)
      const bytes = yield* encode("论文𠮷€\r\n镕\n", format)
      assert.strictEqual(new TextDecoder("gb18030").decode(bytes), "论文𠮷€\r\n镕\r\n")
    })
  )

  it.effect("accepts only new ASCII characters if the encoding is uncertain", () =>
    Effect.gen(function* () {
      const short = gb(0xc4, 0xea, 0x0a)
      const { text, format } = yield* decode(short)
      const longer = Buffer.concat([short, Buffer.from("% 1\n")])
      assert.isTrue(longer.equals(yield* encode(`${text}% 1\n`, format)))
      assert.include((yield* Effect.flip(encode(`${text}结论\n`, format))).message, "in which encoding")
    })
  )

  it.effect("is refused if decoding or encoding would damage it", () =>
    Effect.gen(function* () {
      const damaged = Buffer.concat([Buffer.from("很长的一篇论文"), gb(0xff), Buffer.from("结论")])
      assert.include((yield* Effect.flip(decode(damaged))).message, "utf-8")
      assert.include((yield* Effect.flip(decode(Buffer.from("PK\x03\x04\0")))).message, "no text file")
      const western: TextFormat = { ...newFile, encoding: "windows-1252" }
      assert.include((yield* Effect.flip(encode("café 论文", western))).message, '"论"')
      assert.include((yield* Effect.flip(encode("a\uD800b", newFile))).message, "\\ud800")
    })
  )
})

it("encodes every Unicode character in GB18030, except for 19 undefined ones", () => {
  const units = Array.from({ length: 0x10000 }, (_, unit) => unit).filter((unit) => unit < 0xd800 || unit > 0xdfff)
  const read = new TextDecoder("gb18030").decode(encodeGb18030(String.fromCharCode(...units)))
  const lost = units.filter((unit, index) => read.charCodeAt(index) !== unit)
  assert.strictEqual(lost.filter((unit) => unit >= 0xe000 && unit < 0xf900).length, 19)
  assert.strictEqual(lost.length, 19)
})
