import type { Injected } from "./contract.ts"
import { academicResearchHints } from "./research/academic-hints.ts"
import { browserDOM } from "./research/browser-dom.ts"

const read: Injected<"research-read"> = (asked) => {
  const reading = browserDOM(asked)
  return reading && { ...reading, hints: academicResearchHints() }
}
export default read
