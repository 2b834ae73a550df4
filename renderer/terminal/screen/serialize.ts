// Turns a terminal's screen into control sequences that paint it again in a new widget of the same size.

import type { IBuffer, IBufferCell, IBufferLine, Terminal } from "@xterm/xterm"
import type { Modes } from "#renderer/terminal/screen/modes.ts"
import { changeStyle, isSameStyle, PLAIN, showsOnBlank, type Style, styleOf } from "#renderer/terminal/screen/style.ts"

export function serialize(terminal: Terminal, modes: Modes) {
  const { normal, active } = terminal.buffer
  const painter = createPainter(terminal)
  let text = modes.prefix() + painter.paintLines(normal)
  if (active.type === "alternate") {
    text += `${painter.moveCursor(normal, 0)}${painter.setStyle(PLAIN)}\x1b[?1049h\x1b[H${painter.paintLines(active)}`
  }
  const region = modes.region()
  return text + region.text + painter.moveCursor(active, region.firstRow) + modes.suffix()
}

function createPainter({ cols, rows, buffer: buffers }: Terminal) {
  // All cells are read into this one, as creating a new one for each is fifteen times slower.
  const cell = buffers.normal.getNullCell()
  let pen = PLAIN

  function setStyle(style: Style) {
    const change = changeStyle(pen, style)
    pen = style
    return change
  }

  function paintLines(buffer: IBuffer) {
    const painted: string[] = []
    for (let y = 0; y < buffer.length; y++) {
      const line = buffer.getLine(y)
      // A full buffer is a ring, and would return its first line here.
      const next = y + 1 < buffer.length ? buffer.getLine(y + 1) : undefined
      if (line) painted.push(paintRow(line, y > 0 && line.isWrapped, next?.isWrapped ? next : undefined))
      if (next && !next.isWrapped) painted.push(lineBreak())
    }
    // A screen that hasn't scrolled needs no empty lines below its text.
    if (buffer.length <= rows) while (painted.at(-1) === "" || painted.at(-1) === "\r\n") painted.pop()
    return painted.join("")
  }

  /** Writes a row. A row that continues on the next one is filled to its end, so that the widget wraps it again. */
  function paintRow(line: IBufferLine, isContinuation: boolean, continuation: IBufferLine | undefined) {
    const end = continuation && leavesGap(line, continuation) ? cols - 1 : Math.min(cols, line.length)
    let text = ""
    let blanks = 0
    let wrappedInColor = false
    for (let x = 0; x < end; x++) {
      line.getCell(x, cell)
      const width = cell.getWidth()
      if (width === 0 && x > 0) continue
      const style = styleOf(cell)
      const characters = x + width > cols ? "" : textOf(cell)
      // Only a character makes the widget wrap, even if the next row was erased.
      const wraps = isContinuation && x === 0
      if (wraps) wrappedInColor = style.background !== -1
      if (!characters && !wraps && !showsOnBlank(style)) {
        blanks++
        continue
      }
      text += spaces(blanks) + setStyle(style) + (characters || " ")
      blanks = 0
    }
    if (continuation) return text + spaces(blanks)
    return wrappedInColor && blanks > 0 ? `${text}${setStyle(PLAIN)}\x1b[K` : text
  }

  /** Whether a wide character that didn't fit left an empty cell. A space there would be inside a Chinese sentence. */
  function leavesGap(line: IBufferLine, continuation: IBufferLine) {
    if (continuation.getCell(0, cell)?.getWidth() !== 2) return false
    const style = styleOf(cell)
    line.getCell(cols - 1, cell)
    return cell.getWidth() === 1 && cell.getCode() === 0 && isSameStyle(styleOf(cell), style)
  }

  const spaces = (count: number) => (count === 0 ? "" : (showsOnBlank(pen) ? setStyle(PLAIN) : "") + " ".repeat(count))

  /** Resets a colored background first, as the next line would take it. */
  const lineBreak = () => (pen.background === -1 ? "\r\n" : `${setStyle(PLAIN)}\r\n`)

  /** Moves the cursor. The widget doesn't expose its pen, so the style of the cursor's cell is used instead. */
  function moveCursor(buffer: IBuffer, firstRow: number) {
    const line = buffer.getLine(buffer.baseY + buffer.cursorY)
    const column = Math.min(buffer.cursorX, cols - 1)
    const start = column > 0 && line?.getCell(column, cell)?.getWidth() === 0 ? column - 1 : column
    const style = line?.getCell(start, cell) ? styleOf(cell) : PLAIN
    const moveTo = (x: number) => `\x1b[${buffer.cursorY - firstRow + 1};${x + 1}H`
    if (buffer.cursorX < cols) return moveTo(column) + setStyle(style)
    // Only writing the last cell moves the cursor behind it, where the next character wraps.
    return moveTo(start) + setStyle(style) + (textOf(cell) || " ")
  }

  return { setStyle, paintLines, moveCursor }
}

function textOf(cell: IBufferCell) {
  const code = cell.getCode()
  const isValid = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff || cell.getChars().isWellFormed())
  return isValid && cell.getWidth() > 0 ? cell.getChars() : ""
}
