// Reports keys to the program before the page receives them.

import type { Key, PageNotice } from "#desktop/host/page/contract.ts"

/** `preventableKeys` are the keys that the program may prevent, if it has named them. */
export default function keys(toMain: (text: string) => void, preventableKeys?: string[]) {
  const handleKey = (event: KeyboardEvent) => {
    const {
      key,
      code,
      isComposing,
      repeat: isAutoRepeat,
      shiftKey: shift,
      ctrlKey: control,
      altKey: alt,
      metaKey: meta
    } = event
    if (!event.isTrusted) return
    const type = event.type === "keyup" ? "keyUp" : "keyDown"
    const input: Key = { type, key, code, isAutoRepeat, isComposing, shift, control, alt, meta }
    // What is typed while the page is paused gets lost, so plain keys are only reported and can't be prevented.
    const isPlain = (!control && !alt && !meta && !/^F\d/.test(key)) || /^(Control|Shift|Alt|Meta)$/.test(key)
    if (isPlain || type === "keyUp" || preventableKeys?.includes(key.toLowerCase()) === false)
      return toMain(JSON.stringify({ kind: "key", key: input } satisfies PageNotice))
    if (!askHost(JSON.stringify(input))) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener("keydown", handleKey, true)
  addEventListener("keyup", handleKey, true)
}

/** The main process reads `question` and writes `answer` while the script is paused. */
function askHost(question: string): boolean {
  let answer = false
  // oxlint-disable-next-line no-debugger
  if (question) debugger
  return answer
}
