// Updates the root's children to the rendered blocks. A block that hasn't changed is not touched.

import type { CitationSource } from "#renderer/content/citation/source.ts"
import type { ProseBlock, RenderedBlock } from "#renderer/content/markdown/render/block.ts"
import { placeCitations } from "#renderer/content/markdown/screen/citations.ts"
import { divideCode, ensureCodeWrapper, updateCodeBlock } from "#renderer/content/markdown/screen/code.ts"
import { markInlineCode } from "#renderer/content/markdown/screen/inline-code.ts"
import { divideLongTexts } from "#renderer/content/markdown/screen/long-text.ts"
import { HOST_SELECTOR, morphChildren } from "#renderer/content/markdown/screen/morph.ts"
import { rememberHeights, skipOffscreenPieces } from "#renderer/content/markdown/screen/offscreen-pieces.ts"
import { checksum } from "#renderer/kit/checksum.ts"

/**
 * One entry belongs to each block, at the same index as its element among those that appendEntry
 * adds to the root.
 */
interface ShownBlock {
  element: HTMLElement
  block?: RenderedBlock
  cited: readonly CitationSource[]
  /** The filled hosts, each with the function that unmounts its content. */
  hosts: Map<HTMLElement, (() => void) | undefined>
}

interface ScreenHooks {
  opensFiles: boolean
  /** Fills the host of a button, citation or image. Returns the function that unmounts the content. */
  mount(host: HTMLElement): () => void
  /** Receives the cited sources in the order of their numbers, whenever that may have changed. */
  setCited(sources: readonly CitationSource[]): void
}

/**
 * Keeps the state of one root between updates. The first update with blocks must come before the
 * root is in the page, and dispose while it is still there, because the heights are applied and
 * measured at those moments.
 */
export function createScreen(root: HTMLElement, hooks: ScreenHooks) {
  const entries: ShownBlock[] = []
  let shownSources: readonly CitationSource[] = []
  let stopWatching: (() => void) | undefined
  // The key under which heights are stored, so it must be built the same way when they are read
  // and when they are saved.
  const text = () => entries.map(({ block }) => block?.raw).join("")

  function update(blocks: readonly RenderedBlock[], sources: readonly CitationSource[]) {
    const isFirst = entries.length === 0 && blocks.length > 0
    // Compared by reference: a new array rebuilds every block, even if it holds the same sources.
    const newSources = sources !== shownSources
    shownSources = sources
    let mustRenumber = false
    blocks.forEach((block, index) => {
      const entry = (entries[index] ??= appendEntry())
      if (entry.block === block && !newSources) return
      // Checked before and after the update, as updateBlock replaces the list: a citation that
      // disappears changes the numbers just as a new one does.
      mustRenumber ||= entry.cited.length > 0
      updateBlock(entry, block)
      mustRenumber ||= entry.cited.length > 0
    })
    // With five entries and three blocks, this cuts off the last two.
    for (const surplus of entries.splice(blocks.length)) {
      mustRenumber ||= surplus.cited.length > 0
      surplus.element.remove()
      unmountAll(surplus)
    }
    // A set keeps the first occurrence, so blocks citing A, B and B, C give A, B, C.
    if (mustRenumber) hooks.setCited([...new Set(entries.flatMap((entry) => entry.cited))])
    // Runs after the blocks are built, since the number of pieces in the root must equal the
    // number of stored heights.
    if (isFirst) stopWatching = skipOffscreenPieces(root, text())
  }

  function appendEntry(): ShownBlock {
    const element = root.appendChild(document.createElement("div"))
    element.dataset["markdownBlock"] = ""
    return { element, cited: [], hosts: new Map() }
  }

  function updateBlock(entry: ShownBlock, block: RenderedBlock) {
    const { element, block: previous } = entry
    entry.block = block
    Object.assign(element.dataset, { markdownKey: block.key, markdownHash: checksum(block.raw) ?? "" })
    if (block.mode === "code") {
      element.dataset["markdownComplete"] = String(block.complete)
      // After prose there is no code element to extend, so the block is then built from nothing.
      updateCodeBlock(element, block, previous?.mode === "code" ? previous : undefined)
      entry.cited = []
    } else {
      delete element.dataset["markdownComplete"]
      const content = buildProse(block)
      if (!hooks.opensFiles)
        for (const link of content.querySelectorAll("a[data-file]")) link.replaceWith(...link.childNodes)
      // Citations come before the division of long texts, which could split a marker between two
      // text nodes where it would no longer be found.
      entry.cited = placeCitations(content, shownSources)
      divideLongTexts(content)
      morphChildren(element, content)
    }
    // From code to code only the tokens change. The copy button's host stays in place, so there is
    // nothing to fill.
    if (block.mode !== "code" || previous?.mode !== "code") fillHosts(entry, block)
  }

  function fillHosts({ element, hosts }: ShownBlock, block: RenderedBlock) {
    // Unmounts what the update has taken out of the element. Deleting from a map during its
    // iteration is allowed.
    for (const [host, unmount] of hosts) {
      if (element.contains(host)) continue
      unmount?.()
      hosts.delete(host)
    }
    const formulas = block.mode === "code" ? {} : block.formulas
    for (const host of element.querySelectorAll<HTMLElement>(HOST_SELECTOR)) {
      // A host that morphChildren kept still has its content, and mounting it again would fill it
      // twice.
      if (hosts.has(host)) continue
      const formula = host.dataset["formula"]
      // The own-property check keeps a key such as "constructor" from finding an inherited member.
      // A formula without an entry is left empty.
      if (formula !== undefined) host.innerHTML = (Object.hasOwn(formulas, formula) && formulas[formula]) || ""
      hosts.set(host, formula === undefined ? hooks.mount(host) : undefined)
    }
  }

  // The heights are saved before the entries are emptied, since the text that serves as their key
  // comes from the entries.
  function dispose() {
    stopWatching?.()
    rememberHeights(root, text())
    entries.splice(0).forEach(unmountAll)
  }

  return { update, dispose }
}

const unmountAll = ({ hosts }: ShownBlock) => hosts.forEach((unmount) => unmount?.())

/** Builds the block's elements outside the page. */
function buildProse({ html, tail }: ProseBlock) {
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
    // These properties are reflected as attributes, so morphChildren carries a changed check mark
    // over to the shown element.
    Object.assign(task, { role: "checkbox", ariaDisabled: "true", ariaChecked: String(task.matches(".task-done")) })
  }
  return content
}

/** Adds new text to the paragraph that it continues. */
function appendTail(content: DocumentFragment, text: string) {
  const span = document.createElement("span")
  span.dataset["markdownPendingTail"] = ""
  span.textContent = text
  // After a list or a table, or in empty content, the tail goes at the top level instead.
  const last = content.lastElementChild
  const parent = last?.matches("p, h1, h2, h3, h4, h5, h6") ? last : content
  parent.append(span)
}

function wrapTable(table: Element) {
  const scroller = document.createElement("div")
  scroller.dataset["slot"] = "markdown-table"
  // The scroller takes the table's place before the table moves into it, or that place would be
  // lost.
  table.replaceWith(scroller)
  scroller.append(table)
}
