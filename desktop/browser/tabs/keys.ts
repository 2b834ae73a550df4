import type { Input } from "electron"

/** Keys with Control, or Command on a Mac, and no other modifier. */
const COMMANDS = {
  r: "reload",
  "[": "back",
  "]": "forward",
  t: "new-tab",
  w: "close-tab",
  "=": "zoom-in",
  "+": "zoom-in",
  "-": "zoom-out",
  "0": "no-zoom"
} as const

export const COMMAND_KEYS = [...Object.keys(COMMANDS), "l", "f5"]

type Name = keyof typeof COMMANDS
export type KeyCommand = (typeof COMMANDS)[Name] | "reload-anew" | "leave"
type Pressed = Pick<Input, "type" | "key" | "control" | "meta" | "alt" | "shift">

/** Returns the command of a keyboard shortcut. All but Ctrl+L are as in other browsers. */
export function keyCommand(
  { type, key, control, meta, alt, shift }: Pressed,
  isMac = process.platform === "darwin"
): KeyCommand | undefined {
  if (type !== "keyDown") return undefined
  const name = key.toLowerCase()
  // In the whole app, also on a Mac, this leads to the message box. Without it, the keyboard could be trapped in a page.
  if (name === "l" && control && !meta && !alt && !shift) return "leave"
  const isCommand = isMac ? meta : control
  // On most keyboards, "+" needs Shift.
  if (isCommand && !alt && (!shift || name === "+"))
    return Object.hasOwn(COMMANDS, name) ? COMMANDS[name as Name] : undefined
  if (isCommand && shift && name === "r") return "reload-anew"
  return name === "f5" ? "reload" : undefined
}
