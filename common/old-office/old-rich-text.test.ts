/*
 * Feeds hand-built records to the reader and compares the HTML it returns for each text that has
 * formats.
 */
import { expect, test } from "vitest"
import { readRichTexts } from "#common/old-office/old-rich-text.ts"

test("the formats of a text are read that begins narrow in one record and continues wide in the next", () => {
  const record = (...bytes: (number | string)[]) =>
    Uint8Array.from(bytes.flatMap((byte) => (typeof byte === "string" ? [...Buffer.from(byte, "latin1")] : byte)))
  const wide = (text: string) => Buffer.from(text, "utf16le").toString("latin1")
  const header = [0, 0, 0, 0, 0, 0, 0, 0]
  // The second record repeats the flags, now 1 for wide, before the last four characters. The run
  // at 2 takes font 1 and the one at 4 font 0. The further bytes are split too, so skipping them
  // must cross into the third record.
  const records = [
    // A plain text, and one of eight characters with two runs and two further bytes.
    record(...header, 2, 0, 0, "ab", 8, 0, 8 + 4, 2, 0, 2, 0, 0, 0, "n=12"),
    record(1, wide(" 新³x"), 2, 0, 1, 0, 4, 0, 0, 0, 9),
    record(9, 1, 0, 8, 1, 0, "2", 0, 0, 2, 0)
  ]
  const fonts = [
    { isCrossedOut: false, tag: undefined },
    { isCrossedOut: true, tag: undefined },
    { isCrossedOut: true, tag: "sup" as const }
  ]
  expect([...readRichTexts(records, fonts)]).toEqual([
    ["n=12 新³x", 'n=<span style=""><s>12</s></span><span style=""> 新³x</span>'],
    ["2", '<span style=""><s><sup>2</sup></s></span>']
  ])
})
