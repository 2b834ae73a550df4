import type { ProseBlock } from "#renderer/review/markdown/render/block.ts"
import { divideCode, ensureCodeWrapper } from "#renderer/review/markdown/screen/code.ts"
import { markInlineCode } from "#renderer/review/markdown/screen/inline-code.ts"

/** The block's elements with their frames and marks, off the screen. */
export function buildProse({ html, tail }: ProseBlock) {
  // Nothing loads inside a template.
  const template = document.createElement("template")
  template.innerHTML = html
  const { content } = template
  if (tail) appendTail(content, tail)
  for (const code of content.querySelectorAll("code")) if (!code.closest("pre")) markInlineCode(code)
  content.querySelectorAll("pre > code").forEach(divideCode)
  content.querySelectorAll("pre").forEach(ensureCodeWrapper)
  content.querySelectorAll("table").forEach(wrapTable)
  for (const task of content.querySelectorAll(".task-open, .task-done")) {
    Object.assign(task, { role: "checkbox", ariaDisabled: "true", ariaChecked: String(task.matches(".task-done")) })
  }
  return content
}

/** New words continue the paragraph that they belong to. */
function appendTail(content: DocumentFragment, text: string) {
  const span = document.createElement("span")
  span.dataset["markdownPendingTail"] = ""
  span.textContent = text
  const last = content.lastElementChild
  const parent = last?.matches("p, h1, h2, h3, h4, h5, h6") ? last : content
  parent.append(span)
}

function wrapTable(table: Element) {
  const scroller = document.createElement("div")
  scroller.dataset["slot"] = "markdown-table"
  table.replaceWith(scroller)
  scroller.append(table)
}
