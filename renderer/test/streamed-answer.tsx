// Measures the time for a delta at the start and at the end of a long answer. The benchmark runs this in a page.

import "#renderer/style.css"
import { createSignal } from "solid-js"
import { render } from "solid-js/web"
import { Markdown } from "#renderer/content/markdown/markdown.tsx"
import { createBrowserPlatform } from "#renderer/platform/browser/platform.ts"
import { PlatformProvider } from "#renderer/platform/platform.ts"

/**
 * Must be even, since the median is read at index `DELTAS / 2`: with 60 samples that is index 30,
 * the upper of the two middle times.
 */
const DELTAS = 60

/** 300 sections are 200 kB. */
const section = (index: number) =>
  `第 ${index} 段，系数 $\\rho_{${index}} = \\sum_j w_{ij} T_j$ 刻画**空间溢出**。` +
  `${"相邻街区的地表温度彼此影响，".repeat(7)}\n\n${"绿地的降温作用随距离而减弱。".repeat(7)}\n\n`

/** Returns the median milliseconds until a delta is laid out, after a number of sections with a formula. */
export async function measureDelta(sections: number) {
  const [text, setText] = createSignal(section(0))
  const container = document.body.appendChild(document.createElement("div"))
  container.style.cssText = "width: 704px; height: 100vh; overflow: auto"
  const dispose = render(
    () => (
      <PlatformProvider value={createBrowserPlatform()}>
        <Markdown text={text()} streaming />
      </PlatformProvider>
    ),
    container
  )

  async function append(delta: string, word: string) {
    const start = performance.now()
    setText((text) => `${text}${delta}**${word}** `)
    // `word` must differ from the bold word before it, or a change that belongs to an earlier
    // delta could end the wait.
    await until(container, (block) => [...block.querySelectorAll("strong")].at(-1)?.textContent === word)
    // Reading `scrollHeight` forces the layout at once, so the measured time includes it.
    container.scrollTop = container.scrollHeight
    const elapsed = performance.now() - start
    // Lets a frame pass outside the measured time, so that the work left over from this delta
    // isn't counted for the next.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    return elapsed
  }

  // Fills up the text in steps of ten sections. For 25 sections, the steps start at 1, 11 and 21
  // and add 10, 10 and 4, which makes 25 with section 0.
  for (let index = 1; index < sections; index += 10) {
    const more = Array.from({ length: Math.min(10, sections - index) }, (_, at) => section(index + at))
    await append(more.join(""), `节${index}`)
  }
  const times: number[] = []
  for (let index = 0; index < DELTAS; index++) times.push(await append("绿地降温", `词${index}`))
  dispose()
  container.remove()
  return times.toSorted((one, other) => one - other)[DELTAS / 2] ?? NaN
}

/**
 * Checks the condition only when the DOM changes, not at the start, and looks only at the last
 * block.
 */
const until = (container: Element, holds: (lastBlock: Element) => boolean) =>
  new Promise<void>((resolve) => {
    const observer = new MutationObserver(() => {
      const block = container.firstElementChild?.lastElementChild
      if (!block || !holds(block)) return
      observer.disconnect()
      resolve()
    })
    observer.observe(container, { subtree: true, childList: true, characterData: true })
  })
