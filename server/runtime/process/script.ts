// Tells calculations from programs in which the user may be writing. If they draw figures, both have loaded the libraries of
// windows.

const interpreter = /(^|\/)(python[\d.]*|R|julia|octave(-cli|-gui)?|perl|ruby|node)$/
/** The first argument that says what is run: code, a module, the standard input or a file. */
const subject = /^(-[cem]?|--file=.+|[^-].*)$/
const installed = /^(--file=)?\/(usr|opt|snap|Applications)\/|\/s?bin\/|\/site-packages\//

export function runsScript([program = "", ...args]: readonly string[]) {
  if (!interpreter.test(program)) return false
  const script = args.find((arg) => subject.test(arg)) ?? "-"
  return script !== "-m" && !installed.test(script)
}
