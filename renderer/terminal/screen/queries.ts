// Answers the queries in a program's output, except replayed ones: the answer would be typed into whatever runs now.

import type { IFunctionIdentifier, Terminal } from "@xterm/xterm"

const QUERIES: readonly IFunctionIdentifier[] = [
  { final: "c" },
  { final: "n" },
  { prefix: "?", final: "n" },
  { prefix: ">", final: "c" },
  { prefix: ">", final: "q" },
  { intermediates: "$", final: "p" },
  { prefix: "?", intermediates: "$", final: "p" }
]
const COLOR_COMMANDS = [4, 10, 11, 12]
const COLOR_SCHEME_QUERY = 996

/** Sends what the user types, and the widget's answers except those to replayed output. */
export function routeInput(
  terminal: Terminal,
  view: { isReplaying: () => boolean; isDark: () => boolean; send: (input: string) => void }
) {
  const { parser } = terminal
  const reportColorScheme = () => view.send(`\x1b[?997;${view.isDark() ? 1 : 2}n`)
  parser.registerCsiHandler({ prefix: "?", final: "n" }, ([query]) => {
    if (query === COLOR_SCHEME_QUERY) reportColorScheme()
    return query === COLOR_SCHEME_QUERY
  })

  // The handler that was registered last runs first, and true ends the processing of the sequence.
  for (const query of QUERIES) parser.registerCsiHandler(query, view.isReplaying)
  parser.registerDcsHandler({ intermediates: "$", final: "q" }, view.isReplaying)
  for (const command of COLOR_COMMANDS)
    parser.registerOscHandler(command, (data) => view.isReplaying() && data.includes("?"))

  // The widget sends a first focus report as soon as a program enables them.
  const isFocusReport = (input: string) => input === "\x1b[I" || input === "\x1b[O"
  terminal.onData((input) => (view.isReplaying() && isFocusReport(input)) || view.send(input))

  return { reportColorScheme }
}
