// Parses, matches and formats keybind texts such as "mod+t,mod+n".

import type { TextKey, Translator } from "#renderer/kit/language/texts.ts"
import { isMac } from "#renderer/platform/os.ts"

/**
 * Derived from `MODIFIERS`, so a modifier added there also becomes a flag of `Keybind` and of
 * `KeyPress`.
 */
type Modifier = (typeof MODIFIERS)[number]["name"]
/**
 * `key` is empty if the text names only modifiers. Such a keybind matches no key press, because
 * `keyNames` gives no empty names.
 */
type Keybind = { key: string } & Record<Modifier, boolean>
type KeyPress = Pick<KeyboardEvent, "key"> & Partial<Pick<KeyboardEvent, "code" | `${Modifier}Key`>>

/** In the order in which they are displayed. */
const MODIFIERS = [
  { name: "ctrl", spellings: ["ctrl", "control"], symbol: "⌃" },
  { name: "alt", spellings: ["alt", "option"], symbol: "⌥" },
  { name: "shift", spellings: ["shift"], symbol: "⇧" },
  { name: "meta", spellings: ["meta", "cmd", "command"], symbol: "⌘" }
] as const

/**
 * Missing, blank and "none" texts give no keybinds. Commas separate alternatives, and within one
 * of them the last word that isn't a modifier becomes the key.
 */
export function parseKeybind(text: string | undefined): Keybind[] {
  const lowered = text?.trim().toLowerCase()
  if (!lowered || lowered === "none") return []
  return lowered.split(",").map((piece) => {
    const keybind = { key: "", ctrl: false, meta: false, shift: false, alt: false }
    for (const word of piece.trim().split("+")) {
      // "mod" is resolved while parsing: "mod+t" becomes meta and "t" on a Mac, ctrl and "t"
      // elsewhere.
      const part = word === "mod" ? (isMac() ? "meta" : "ctrl") : word
      const modifier = MODIFIERS.find(({ spellings }) => spellings.some((spelling) => spelling === part))
      if (modifier) keybind[modifier.name] = true
      else keybind.key = part
    }
    return keybind
  })
}

/**
 * Modifiers must agree exactly, so "ctrl+t" doesn't match Ctrl+Shift+T. A flag that the event
 * lacks counts as not held.
 */
export function matchKeybind(keybinds: readonly Keybind[], event: KeyPress) {
  const names = keyNames(event)
  return keybinds.some(
    (keybind) =>
      names.includes(keybind.key) && MODIFIERS.every(({ name }) => keybind[name] === (event[`${name}Key`] ?? false))
  )
}

/** Returns the keybind text that the key press matches. Undefined for modifiers alone and keys without a name. */
export function recordKeybind(event: KeyPress) {
  // The last name is the printed one if there are two: Shift and "!" on the key Digit1 are
  // recorded as "shift+1".
  const key = keyNames(event).at(-1)
  if (!key || UNBINDABLE_KEY.test(key)) return undefined
  // The system's main modifier is written as "mod", which `parseKeybind` turns back into the same
  // key. The other one of the pair keeps its own name.
  const [mod, other] = isMac() ? [event.metaKey, event.ctrlKey && "ctrl"] : [event.ctrlKey, event.metaKey && "meta"]
  return [mod && "mod", other, event.altKey && "alt", event.shiftKey && "shift", key].filter(Boolean).join("+")
}

function displayKeybindParts(keybind: Keybind, t: Translator["t"]) {
  const modifiers = MODIFIERS.filter(({ name }) => keybind[name])
  const parts: string[] = modifiers.map(({ name, symbol }) => (isMac() ? symbol : t(`common.key.${name}`)))
  return keybind.key ? [...parts, displayKey(keybind.key.toLowerCase(), t)] : parts
}

/** Formats only the first of several keybinds. */
export function formatKeybindParts(text: string | undefined, t: Translator["t"]) {
  const [first] = parseKeybind(text)
  return first ? displayKeybindParts(first, t) : []
}

/**
 * "mod+shift+t" becomes "⇧⌘T" on a Mac, in the order of `MODIFIERS` and not of the text.
 */
export const formatKeybind = (text: string | undefined, t: Translator["t"]) =>
  formatKeybindParts(text, t).join(isMac() ? "" : "+")

/**
 * "dead" is refused only if the key's code is unknown too. Otherwise `keyNames` puts the printed
 * character last, and that one is tested.
 */
const UNBINDABLE_KEY = /^(shift|control|alt|altgraph|meta|os|super|hyper|fn|\w+lock|dead|unidentified)$/

/** Keys that can't be written as themselves in a keybind text. */
const KEY_NAMES: Record<string, string> = { ",": "comma", "+": "plus", " ": "space" }

// prettier-ignore
const PUNCTUATION_CODES: Record<string, string> = {
  Backquote: "`", Minus: "-", Equal: "=", BracketLeft: "[", BracketRight: "]", Backslash: "\\",
  Semicolon: ";", Quote: "'", Comma: ",", Period: ".", Slash: "/"
}

/** Returns the typed character and, if no keybind would contain that, the one printed on the key. */
function keyNames(event: KeyPress) {
  // The browser's autofill sends "keydown" events without a key.
  const typed = event.key?.toLowerCase()
  if (!typed) return []
  // Anything outside printable ASCII is foreign: a Cyrillic "с" typed on KeyC also gets the name
  // "c", so Latin keybinds work in that layout.
  const isForeign = typed === "dead" || /[^ -~]/.test(typed)
  const isShiftedSign = event.shiftKey && /^[^a-z0-9]$/.test(typed)
  const printed = /^(?:Key|Digit)(.)$/.exec(event.code ?? "")?.[1]?.toLowerCase() ?? PUNCTUATION_CODES[event.code ?? ""]
  // A plain ASCII letter keeps only its typed name, so a rearranged Latin layout follows its own
  // letters and not the key's position.
  const names =
    printed && (isForeign || isShiftedSign) ? [typed, printed] : typed === "escape" ? [typed, "esc"] : [typed]
  // Comes last, because "," and "+" would be split by `parseKeybind` and a space trimmed. Shift
  // and "+" on the key Equal give "plus" and "=".
  return names.map((name) => KEY_NAMES[name] ?? name)
}

const KEY_SIGNS: Record<string, string> = {
  arrowup: "↑",
  arrowdown: "↓",
  arrowleft: "←",
  arrowright: "→",
  comma: ",",
  plus: "+"
}

const KEY_TEXTS: Record<string, Extract<TextKey, `common.key.${string}`>> = {
  backspace: "common.key.backspace",
  delete: "common.key.delete",
  end: "common.key.end",
  enter: "common.key.enter",
  esc: "common.key.esc",
  escape: "common.key.esc",
  home: "common.key.home",
  insert: "common.key.insert",
  pagedown: "common.key.pageDown",
  pageup: "common.key.pageUp",
  space: "common.key.space",
  tab: "common.key.tab"
}

/**
 * Names without a text or sign only get a capital: "f5" becomes "F5".
 */
function displayKey(key: string, t: Translator["t"]) {
  const text = KEY_TEXTS[key]
  return text ? t(text) : (KEY_SIGNS[key] ?? key.charAt(0).toUpperCase() + key.slice(1))
}
