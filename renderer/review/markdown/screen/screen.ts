// Brings the root's children in line with the rendered blocks. A block that has not changed is not touched.

import { checksum } from "#renderer/kit/checksum.ts"
import type { CitationSource } from "#renderer/review/citation/source.ts"
import type { RenderedBlock } from "#renderer/review/markdown/render/block.ts"
import { placeCitations } from "#renderer/review/markdown/screen/citations.ts"
import { updateCodeBlock } from "#renderer/review/markdown/screen/code.ts"
import { leaveOutFarPieces, rememberHeights } from "#renderer/review/markdown/screen/far.ts"
import { divideLongTexts } from "#renderer/review/markdown/screen/long-text.ts"
import { HOSTS, morphChildren } from "#renderer/review/markdown/screen/morph.ts"
import { buildProse } from "#renderer/review/markdown/screen/prose.ts"

interface Shown {
  element: HTMLElement
  block?: RenderedBlock
  cited: readonly CitationSource[]
  /** The filled hosts, each with what unmounts its content. */
  hosts: Map<HTMLElement, (() => void) | undefined>
}

interface ScreenHooks {
  opensFiles: boolean
  /** Fills the host of a button, chip or image, and answers what empties it. */
  mount(host: HTMLElement): () => void
  /** The cited sources in the order of their numbers, whenever that may have changed. */
  cite(sources: readonly CitationSource[]): void
}

export function createScreen(root: HTMLElement, hooks: ScreenHooks) {
  const shown: Shown[] = []
  let shownSources: readonly CitationSource[] = []
  let stopWatching: (() => void) | undefined
  const text = () => shown.map(({ block }) => block?.raw).join("")

  function update(blocks: readonly RenderedBlock[], sources: readonly CitationSource[]) {
    const isFirst = shown.length === 0 && blocks.length > 0
    const newSources = sources !== shownSources
    shownSources = sources
    let renumber = false
    blocks.forEach((block, index) => {
      const entry = (shown[index] ??= appendEntry())
      if (entry.block === block && !newSources) return
      renumber ||= entry.cited.length > 0
      updateBlock(entry, block)
      renumber ||= entry.cited.length > 0
    })
    for (const surplus of shown.splice(blocks.length)) {
      renumber ||= surplus.cited.length > 0
      surplus.element.remove()
      unmountAll(surplus)
    }
    if (renumber) hooks.cite([...new Set(shown.flatMap((entry) => entry.cited))])
    if (isFirst) stopWatching = leaveOutFarPieces(root, text())
  }

  function appendEntry(): Shown {
    const element = root.appendChild(document.createElement("div"))
    element.dataset["markdownBlock"] = ""
    return { element, cited: [], hosts: new Map() }
  }

  function updateBlock(entry: Shown, block: RenderedBlock) {
    const { element, block: previous } = entry
    entry.block = block
    Object.assign(element.dataset, { markdownKey: block.key, markdownHash: checksum(block.raw) ?? "" })
    if (block.mode === "code") {
      element.dataset["markdownComplete"] = String(block.complete)
      updateCodeBlock(element, block, previous?.mode === "code" ? previous : undefined)
      entry.cited = []
    } else {
      delete element.dataset["markdownComplete"]
      const content = buildProse(block)
      if (!hooks.opensFiles)
        for (const link of content.querySelectorAll("a[data-file]")) link.replaceWith(...link.childNodes)
      entry.cited = placeCitations(content, shownSources)
      divideLongTexts(content)
      morphChildren(element, content)
    }
    if (block.mode !== "code" || previous?.mode !== "code") fillHosts(entry, block)
  }

  function fillHosts({ element, hosts }: Shown, block: RenderedBlock) {
    for (const [host, unmount] of hosts) {
      if (element.contains(host)) continue
      unmount?.()
      hosts.delete(host)
    }
    const formulas = block.mode === "code" ? {} : block.formulas
    for (const host of element.querySelectorAll<HTMLElement>(HOSTS)) {
      if (hosts.has(host)) continue
      const formula = host.dataset["formula"]
      if (formula !== undefined) host.innerHTML = (Object.hasOwn(formulas, formula) && formulas[formula]) || ""
      hosts.set(host, formula === undefined ? hooks.mount(host) : undefined)
    }
  }

  function dispose() {
    stopWatching?.()
    rememberHeights(root, text())
    shown.splice(0).forEach(unmountAll)
  }

  return { update, dispose }
}

const unmountAll = ({ hosts }: Shown) => hosts.forEach((unmount) => unmount?.())
