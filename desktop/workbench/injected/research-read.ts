import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { academicResearchHints } from "#desktop/workbench/injected/research/academic-hints.ts"
import { browserDOM } from "#desktop/workbench/injected/research/browser-dom.ts"

const read: Injected<"research-read"> = (asked) => {
  const reading = browserDOM(asked)
  return reading && { ...reading, hints: academicResearchHints() }
}
export default read
