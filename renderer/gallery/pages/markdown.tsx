/*
 * Shows a sample answer as Markdown, with citations, and can replay it as if it were arriving. The
 * visible length is the only state: it cuts the text and decides whether the answer counts as
 * streaming.
 */
import { createSignal, onCleanup } from "solid-js"
import { Citations } from "#renderer/content/citation/citation-context.ts"
import { DiffChanges } from "#renderer/content/diff/changes.tsx"
import { Markdown } from "#renderer/content/markdown/markdown.tsx"
import { Exhibit, Row } from "#renderer/gallery/exhibit.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { sampleAnswer, sampleSources } from "#renderer/test/answer.ts"

export default function MarkdownExhibits() {
  const [length, setLength] = createSignal(sampleAnswer.length)
  let timer: number | undefined

  // Clearing the timer first keeps a second click from running two replays at once. With 10
  // characters the lengths are 0, 3, 6, 9, 12; slice tolerates the overshoot, and 12 ends the
  // streaming.
  function stream(from: number) {
    clearTimeout(timer)
    setLength(from)
    if (from < sampleAnswer.length) timer = setTimeout(stream, 32, from + 3)
  }
  onCleanup(() => clearTimeout(timer))

  return (
    <Exhibit title="Markdown" wide>
      <Row>
        <Button size="compact" onClick={() => stream(0)}>
          逐字显示
        </Button>
        <DiffChanges changes={{ additions: 30, deletions: 10 }} />
        <DiffChanges changes={{ additions: 30, deletions: 10 }} variant="bars" />
      </Row>
      <Citations.Provider value={() => sampleSources}>
        <Markdown
          text={sampleAnswer.slice(0, length())}
          cacheKey="sample"
          streaming={length() < sampleAnswer.length}
          style={{ "max-width": "704px" }}
        />
      </Citations.Provider>
    </Exhibit>
  )
}
