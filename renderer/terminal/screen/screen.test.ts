/*
 * Checks that a saved screen looks the same in a second terminal, and that replayed queries get no
 * answer. A round trip writes output to one terminal, feeds its serialized text to another and
 * compares the `picture` of both. Fixed cases aim at single rules of the painter, and seeded
 * random ones at their combinations.
 */
import { Unicode11Addon } from "@xterm/addon-unicode11"
import { Terminal } from "@xterm/xterm"
import { expect, test } from "vitest"
import { trackModes } from "#renderer/terminal/screen/modes.ts"
import { routeInput } from "#renderer/terminal/screen/queries.ts"
import { serialize } from "#renderer/terminal/screen/serialize.ts"
import { showsOnBlank, styleOf } from "#renderer/terminal/screen/style.ts"

function createScreen() {
  // The small size makes short texts wrap and scroll: five wide characters fill a row, and a fifth
  // line scrolls.
  const terminal = new Terminal({ cols: 10, rows: 4, allowProposedApi: true })
  terminal.loadAddon(new Unicode11Addon())
  terminal.unicode.activeVersion = "11"
  const modes = trackModes(terminal)
  const write = (text: string) => new Promise<void>((resolve) => terminal.write(text, resolve))
  return { terminal, write, save: () => serialize(terminal, modes) }
}

/** Returns all that can be seen in both buffers. A space and an empty cell look the same. */
function picture({ buffer, modes, cols }: Terminal) {
  // While the normal buffer is active, both names give the same object, and the set keeps it once.
  const shown = [...new Set([buffer.normal, buffer.active])].map((each) => ({
    lines: Array.from({ length: each.length }, (_, y) => {
      const line = each.getLine(y)!
      const cells = Array.from({ length: cols }, (_, x) => {
        const cell = line.getCell(x)!
        const text = cell.getChars().trim()
        const style = styleOf(cell)
        // A bold "a" gives "a-1,-1,2": both colors default, and bit 1 of the flags. The second
        // half of a wide character has width 0 and counts as empty.
        return cell.getWidth() > 0 && (text || showsOnBlank(style)) ? `${text}${Object.values(style).join()}` : ""
      })
      return `${y > 0 && line.isWrapped ? "↪" : ""}${cells.join("|")}`
    })
  }))
  return { shown, modes, cursor: [buffer.active.cursorX, buffer.active.cursorY] }
}

/**
 * `later` goes to both terminals after saving, and reveals state that the picture lacks, such as
 * margins. `save` must run before the first terminal gets it, which the order in the array
 * ensures.
 */
async function expectRoundTrip(output: string, later = "") {
  const first = createScreen()
  const second = createScreen()
  await first.write(output)
  await Promise.all([second.write(first.save() + later), first.write(later)])
  expect(picture(second.terminal), JSON.stringify(output)).toEqual(picture(first.terminal))
  return second
}

// In the case behind the last column, five wide characters leave `cursorX` at 10. `moveCursor`
// then goes to the ninth column and writes the last one again, so that the sixth wraps.
test.for<[string, string, string?]>([
  ["bold after dim, and both", "\x1b[2ma\x1b[22;1mb\x1b[2mc\x1b[22;2md"],
  ["a bar over the whole width before the screen scrolls", "\n\n\n\x1b[44m\x1b[K\x1b[0m\r\nx\r\n"],
  ["narrow characters of high code points", "ｶﾅﻼ\uf015𝐀"],
  [
    "plain text in the alternate screen under a coloured cursor",
    "\x1b[31mab\b\x1b[?1049h\x1b[0m\x1b[Hplain",
    "\x1b[?1049l"
  ],
  ["a cursor above the last row, with scrollback", "1\r\n2\r\n3\r\n4\r\n5\r\n6\x1b[2;2H", "x"],
  ["a cursor behind the last column", "一二三四五", "六"],
  ["a row that continues into an erased one", "0123456789ab\b\b\x1b[2X\r\nnext"],
  ["modes", "\x1b[?1;1002;1004;2004h\x1b=0123456789ab\x1b[4h\x1b[?7l\x1b[H", "x"],
  ["a scrolling region", "\x1b[4Hstatus\x1b[2;3r\x1b[?6h\x1b[2H", "a\nb\nc"]
])("a saved screen keeps %s", ([, output, later]) => expectRoundTrip(output, later).then(() => {}))

test("a wrapped Chinese sentence gains no space, and modes that the widget doesn't report are kept", async () => {
  const { terminal, save } = await expectRoundTrip("a城市绿地降温\x1b[?1006;2031h\x1b[?25l")
  // The first row takes 1 + 4 × 2 = 9 columns, and the next character doesn't fit. A space painted
  // into the tenth would count as content and appear here.
  expect(terminal.buffer.active.getLine(0)?.translateToString(true)).toBe("a城市绿地")
  expect(save()).toContain("\x1b[?1006h\x1b[?2031h\x1b[?25l")
})

test("random screens are restored cell by cell", async () => {
  const styles = "0 0 1 2 3 4 7 9 22 27 31 39 44 49 95 38;5;200 48;2;1;2;3".split(" ").map((code) => `\x1b[${code}m`)
  const pieces = [...styles, "ab", "word ", "   ", "绿地", "😀", "ｶ", "e\u0301", "\r\n", "\r\n", "\x1b[K"]
  // A fixed seed repeats the same outputs in each run, so a failure can be reproduced.
  let seed = 1
  const pick = () => pieces[(seed = (seed * 48_271) % 2_147_483_647) % pieces.length]
  const text = () => Array.from({ length: 40 }, pick).join("")
  // Every fourth run, 75 of the 300, also fills the alternate screen.
  const outputs = Array.from({ length: 300 }, (_, run) => (run % 4 ? text() : `${text()}\x1b[?1049h\x1b[H${text()}`))
  await Promise.all(outputs.map((output) => expectRoundTrip(output)))
})

test("replayed queries get no answer while typed keys pass; live ones are answered", async () => {
  const { terminal, write } = createScreen()
  terminal.open(document.createElement("div"))
  const sent: string[] = []
  let isReplaying = true
  routeInput(terminal, { isReplaying: () => isReplaying, isDark: () => true, send: (input) => sent.push(input) })
  // The last entry isn't a query, but enabling focus reports makes the widget send one. Live, each
  // of the nine therefore brings one input.
  const questions = ["[c", "[6n", "[?6n", "[>c", "[?2004$p", "P$qm\x1b\\", "]11;?\x07", "[?996n", "[?1004h"]
  const ask = () => write(questions.map((question) => `\x1b${question}`).join(""))
  await ask()
  terminal.input("ls")
  // `splice` also empties the array, so the live answers are counted from zero.
  expect(sent.splice(0)).toEqual(["ls"])
  isReplaying = false
  await ask()
  expect(sent).toHaveLength(questions.length)
  expect(sent).toContain("\x1b[?997;1n")
})
