// The editor's settings, shared by all tabs and windows.

import { createSignal } from "solid-js"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"

const FONT_SIZES = { min: 8, max: 48 }

const [wordWrap, setWordWrap] = createStoredSignal("quorvel.latex.word-wrap", (value) => value !== false)
const [autoCompile, setAutoCompile] = createStoredSignal("quorvel.latex.auto-compile", (value) => value !== false)
const [fontSize, setFontSize] = createStoredSignal("quorvel.latex.font-size", (value) =>
  typeof value === "number" && value >= FONT_SIZES.min && value <= FONT_SIZES.max ? value : 14
)

export type LatexEditorPreference = ReturnType<typeof createLatexEditorPreference>

export function createLatexEditorPreference() {
  return { wordWrap, setWordWrap, fontSize, setFontSize, autoCompile, setAutoCompile }
}

/** `check` returns the default for a missing or invalid value. */
function createStoredSignal<Value>(key: string, check: (value: unknown) => Value) {
  const read = () => check(readLocal(key))
  const [value, setValue] = createSignal(read())
  // The key is null when the whole storage was cleared.
  addEventListener("storage", (event) => (event.key ?? key) === key && setValue(read))

  function store(next: Value) {
    setValue(() => check(next))
    writeLocal(key, next)
  }
  return [value, store] as const
}
