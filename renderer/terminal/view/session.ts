// Runs one view of a terminal: paints its saved screen, connects, and saves the screen again at the end.

import { sendEvent } from "#renderer/platform/event/window.ts"
import { type ConnectionStatus, connectTerminal } from "#renderer/terminal/connection/connection.ts"
import type { createRemote } from "#renderer/terminal/connection/remote.ts"
import { createSizeSender } from "#renderer/terminal/connection/size.ts"
import type { SavedScreen } from "#renderer/terminal/list/record.ts"
import { COLOR_SCHEME_MODE, trackModes } from "#renderer/terminal/screen/modes.ts"
import { routeInput } from "#renderer/terminal/screen/queries.ts"
import { serialize } from "#renderer/terminal/screen/serialize.ts"
import { getTerminalColors, isDark, watchTheme } from "#renderer/terminal/view/colors.ts"
import { createWidget, loadFont, type WidgetOptions } from "#renderer/terminal/view/widget.ts"

interface SessionOptions extends Omit<WidgetOptions, "size"> {
  remote: ReturnType<typeof createRemote>
  saved: SavedScreen
  /** No view has received the output yet, so a shell may still wait for the answer to its first query. */
  isUnseen: boolean
  save: (screen: SavedScreen) => void
  onStatus: (status: ConnectionStatus) => void
  onTextLost: () => void
}

const QUIET_MS = 500
/** Matches an unfinished control sequence at the end of a text. */
// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const UNFINISHED_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*|[\]P][^\x07\x1b]*\x1b?|[ -/]*)$/

/** Runs until the signal aborts. Returns undefined if that happens before there is a screen. */
export async function startTerminalSession({
  remote,
  saved,
  save,
  isUnseen,
  onStatus,
  onTextLost,
  ...options
}: SessionOptions) {
  const { signal } = options
  await loadFont(options.fontFamily)
  if (signal.aborted) return undefined

  const size = savedSize(saved)
  const widget = createWidget({ ...options, size })
  const { terminal } = widget
  const write = (text: string) => new Promise<void>((resolve) => terminal.write(text, resolve))
  const modes = trackModes(terminal)

  // Saved lines wrap correctly only at the width at which they were saved.
  if (!size) widget.fit()
  if (saved.buffer) await write(saved.buffer)
  if (signal.aborted) return void terminal.dispose()
  const wasScrolledUp = saved.scrollY !== undefined && saved.scrollY < terminal.buffer.active.baseY
  widget.fit()
  if (wasScrolledUp) terminal.scrollToLine(saved.scrollY ?? 0)
  widget.keepFitted()

  const sizeSender = createSizeSender(remote.resize)
  let existsOnServer = isUnseen
  const sendSize = () => existsOnServer && sizeSender.scheduleSize(terminal)
  sendSize()
  terminal.onResize(sendSize)

  let isReplaying = false
  let answersReplay = isUnseen
  let latestOutput = ""
  const connection = connectTerminal({
    remote,
    onTextLost,
    isNew: isUnseen,
    cursor: isCount(saved.cursor) ? saved.cursor : saved.buffer ? -1 : 0,
    write(text, done) {
      latestOutput = text || latestOutput
      if (text.includes("\n")) notifyWhenQuiet()
      terminal.write(text, done)
    },
    onReplay(hasBegun) {
      isReplaying = hasBegun && !answersReplay
      answersReplay = false
    },
    onStatus(status) {
      if (status.kind === "open") {
        existsOnServer = true
        sendSize()
        sendColorScheme()
      }
      onStatus(status)
    }
  })

  const input = routeInput(terminal, { isReplaying: () => isReplaying, isDark, send: connection.send })
  // The oldest mouse encoding consists of bytes, not text.
  terminal.onBinary((bytes) => connection.send(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0))))

  const sendColorScheme = () => modes.isSet(COLOR_SCHEME_MODE) && input.reportColorScheme()
  watchTheme(() => {
    terminal.options.theme = getTerminalColors()
    sendColorScheme()
  }, signal)

  signal.addEventListener("abort", async () => {
    sizeSender.cancel()
    connection.close()
    await write("")
    // If the output stopped within a control sequence, the next widget must read it from its start.
    const cursor = connection.cursor() - (UNFINISHED_SEQUENCE.exec(latestOutput)?.[0].length ?? 0)
    const { rows, cols, buffer } = terminal
    try {
      save({ buffer: serialize(terminal, modes), cursor, rows, cols, scrollY: buffer.active.viewportY })
    } catch (error) {
      console.warn("Could not save the terminal's screen; the server will replay it", error)
    }
    terminal.dispose()
  })

  return widget
}

let quietTimer: ReturnType<typeof setTimeout> | undefined

/** Debounced: views of files are notified once the programs have been quiet for a moment. */
function notifyWhenQuiet() {
  clearTimeout(quietTimer)
  quietTimer = setTimeout(() => sendEvent("quorvel:terminal-rest"), QUIET_MS)
}

const savedSize = ({ buffer, cols, rows }: SavedScreen) =>
  buffer && isCount(cols) && isCount(rows) && cols > 0 && rows > 0 ? { cols, rows } : undefined

const isCount = (value: number | undefined): value is number => Number.isSafeInteger(value) && Number(value) >= 0
