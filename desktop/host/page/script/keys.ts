// Tells the program of a key before the page gets it.

import type { Key, PageNotice } from "#desktop/host/page/contract.ts"

export default function keys(toMain: (text: string) => void) {
  addEventListener(
    "keydown",
    (event) => {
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
      if (!event.isTrusted || ["Control", "Shift", "Alt", "Meta"].includes(key)) return
      const input: Key = { type: "keyDown", key, code, isAutoRepeat, isComposing, shift, control, alt, meta }
      // A page that stands still loses the key's letter, so a plain key is told and can't be taken.
      if (!control && !alt && !meta && !/^F\d/.test(key))
        return toMain(JSON.stringify({ kind: "key", key: input } satisfies PageNotice))
      if (!askHost(JSON.stringify(input))) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true
  )
}

/** The main process reads `question` and writes `answer` while the script stands still. */
function askHost(question: string): boolean {
  let answer = false
  // oxlint-disable-next-line no-debugger
  if (question) debugger
  return answer
}
