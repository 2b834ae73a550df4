// A thesis chapter of 250,000 characters with the cursor in its middle. The benchmark opens it in a page and types.

import "#renderer/style.css"
import { EditorView } from "@codemirror/view"
import { createSignal } from "solid-js"
import { render } from "solid-js/web"
import * as Y from "yjs"
import { LatexEditor } from "#renderer/latex/editor/host.tsx"
import { latexPendingBatches } from "#renderer/latex/review/records.ts"
import { createBrowserPlatform } from "#renderer/platform/browser/platform.ts"
import { LanguageProvider } from "#renderer/platform/language/language.tsx"
import { PlatformProvider } from "#renderer/platform/platform.ts"

const [PARAGRAPHS, PROPOSALS] = [1000, 50]

const opening = (index: number) => `第 ${index} 段`
const paragraph = (index: number) =>
  `${opening(index)}，系数 $\\rho_{${index}}$ 见 \\cite{spatial}。`.padEnd(248, "相邻街区的地表温度彼此影响，")
const TEXT = Array.from({ length: PARAGRAPHS }, (_, index) => `${paragraph(index)}\n\n`).join("")
/** Directly above a proposal, so that its widget is visible and all later ones have outdated offsets. */
const CURSOR = TEXT.indexOf(opening(PARAGRAPHS / 2)) - 1

export function showBareEditor() {
  const view = new EditorView({ doc: TEXT, parent: container(), extensions: EditorView.lineWrapping })
  view.dom.style.cssText = "height: 100%; font-size: 14px"
  view.scrollDOM.style.cssText = "font-family: var(--font-family-mono); line-height: 24px"
  view.dispatch({ selection: { anchor: CURSOR }, effects: EditorView.scrollIntoView(CURSOR, { y: "center" }) })
}

export function showEditor() {
  const shared = new Y.Doc({ gc: false }).getText()
  shared.insert(0, TEXT)
  const [value, setValue] = createSignal(TEXT)
  shared.observe(() => setValue(shared.toString()))
  const actions = Array.from({ length: PROPOSALS }, (_, index) => proposal((index * PARAGRAPHS) / PROPOSALS))
  const edits = latexPendingBatches({ batches: [{ actions }] })[0]?.actions
  const jump = { path: "main.tex", line: TEXT.slice(0, CURSOR).split("\n").length, at: 1, mayFocus: () => true }
  const file = { path: "main.tex", label: "main.tex", shared, jump, reviewActions: edits, onInput() {} }
  render(
    () => (
      <PlatformProvider value={createBrowserPlatform()}>
        <LanguageProvider locale="zh">
          <LatexEditor {...file} value={value()} />
        </LanguageProvider>
      </PlatformProvider>
    ),
    container()
  )
}

function proposal(index: number) {
  const old_text = opening(index)
  const start = TEXT.indexOf(opening(index))
  const place = { latex_file_path: "main.tex", old_text, start, end: start + old_text.length }
  return { id: `edit-${index}`, kind: "replace_latex_range", new_text: "本段", ...place }
}

function container() {
  const element = document.body.appendChild(document.createElement("div"))
  element.style.cssText = "width: 720px; height: 100vh"
  return element
}
