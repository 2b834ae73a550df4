// Reports keys to the program before the page receives them.

import type { Key, PageNotice } from "#desktop/host/page/contract.ts"

/** `preventableKeys` are the keys that the program may prevent, if it has named them. */
export default function keys(toMain: (text: string) => void, preventableKeys?: string[]) {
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
      // What is typed while the page is paused gets lost, so plain keys are only reported and can't be prevented.
      const isPlain = !control && !alt && !meta && !/^F\d/.test(key)
      if (isPlain || preventableKeys?.includes(key.toLowerCase()) === false)
        return toMain(JSON.stringify({ kind: "key", key: input } satisfies PageNotice))
      if (!askHost(JSON.stringify(input))) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true
  )
}

/** The main process reads `question` and writes `answer` while the script is paused. */
function askHost(question: string): boolean {
  let answer = false
  // oxlint-disable-next-line no-debugger
  if (question) debugger
  return answer
}
