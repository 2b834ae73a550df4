// What a delta costs the markdown view, alone in a page.

import { Effect } from "effect"
import type { Side } from "#bench/side.ts"
import { emptyPage } from "#bench/window/page.ts"

/** In milliseconds, after so many sections of 700 bytes with a formula each. */
export const deltaAfter = (sections: number): Side =>
  Effect.gen(function* () {
    const page = yield* emptyPage
    const measure = `import("/test/streamed-answer.tsx").then(({ measureDelta }) => measureDelta(${sections}))`
    return Effect.promise(() => page.evaluate<number>(measure))
  })
