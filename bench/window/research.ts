// The load on a web page when the research browser reads it: 10,000 elements, changed before each reading.

import { readFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import { Effect } from "effect"
import type { Row, Side } from "#bench/side.ts"
import { emptyPage } from "#bench/window/page.ts"
import type { InjectedScripts } from "#desktop/workbench/injected/contract.ts"

/** The interval in which the panel reads the page. */
const WATCH_MS = 2500
const ROUNDS = 20

/**
 * An entry consists of ten elements, from its div to the rank, so 1,000 entries make the 10,000 in
 * the names of the rows.
 */
const RESULTS = `<style>.entry { padding: 4px }</style>${Array.from(
  { length: 1000 },
  (
    _,
    index
  ) => `<div class="entry" id="r${index}"><h3 class="title"><a href="/${index}">第 ${index} 篇：城市绿地碳汇</a></h3>
    <p class="authors"><span class="name">李雷</span> <span class="name">韩梅梅</span></p>
    <p class="abstract">森林<em>碳汇</em>的估算</p><button class="save">收藏</button> <i class="rank">${index}</i></div>`
).join("")}`

/**
 * A side is an effect that prepares and then yields the effect of a run, hence the two nested maps
 * for the percentage. A reading of 25 ms in each interval of 2,500 ms would be 1 %.
 */
export const researchRows: readonly Row[] = [
  {
    work: "research page of 10,000 elements: snapshot",
    unit: "ms",
    ours: measureInjectedScript("research-read", { count: 0 })
  },
  {
    work: "research page of 10,000 elements: watch for verification",
    unit: "%",
    ours: Effect.map(
      measureInjectedScript("research-verification"),
      Effect.map((ms) => (ms / WATCH_MS) * 100)
    )
  }
]

function measureInjectedScript<Name extends keyof InjectedScripts>(
  name: Name,
  ...values: Parameters<InjectedScripts[Name]>
): Side {
  return Effect.gen(function* () {
    const page = yield* emptyPage
    // Reads the built script, so the desktop part has to be built before this benchmark runs.
    const script = readFileSync(
      fileURLToPath(new URL(`../../dist/desktop/injected/${name}.js`, import.meta.url)),
      "utf8"
    )
    yield* Effect.promise(() => page.setContent(RESULTS))
    // The padding changes before the clock starts, so that layout left over from the round before
    // can't be reused, and the cost of a new one falls into the measured time if the script asks
    // for it. The function around the script gives its declarations a fresh scope in each round.
    return Effect.promise(() =>
      page.evaluate<number>(`(() => {
        let spent = 0
        for (let round = 0; round < ${ROUNDS}; round++) {
          document.body.style.padding = round + "px"
          const before = performance.now()
          ;(() => {${script}\nreturn run(...${JSON.stringify(values)})})()
          spent += performance.now() - before
        }
        return spent / ${ROUNDS}
      })()`)
    )
  })
}
