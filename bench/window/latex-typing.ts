// How long a key takes to show in a long LaTeX file full of proposals, beside CodeMirror alone with the same text.

import { Effect } from "effect"
import type { Row, Side } from "#bench/side.ts"
import { emptyPage } from "#bench/window/page.ts"
import { slowKey } from "#bench/window/typing.ts"

const keyIn = (editor: "showEditor" | "showBareEditor"): Side =>
  Effect.gen(function* () {
    const page = yield* emptyPage
    yield* Effect.promise(() => page.evaluate(`import("/test/latex/long-file.tsx").then((file) => file.${editor}())`))
    return Effect.promise(async () => {
      await page.bringToFront()
      await page.locator(".cm-content").focus()
      return slowKey(page)
    })
  })

export const latexTypingRow: Row = {
  work: "LaTeX: key to paint, 250,000 characters, 50 proposals, p95",
  unit: "ms",
  ours: keyIn("showEditor"),
  beside: keyIn("showBareEditor"),
  name: "bare CodeMirror",
  runs: 3
}
