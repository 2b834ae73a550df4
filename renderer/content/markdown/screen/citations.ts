// Finds where a block cites a source: at a marker such as [@a1b2c3], or by its DOI, title or address.

import {
  citationIdentity,
  citationMatches,
  type CitationSource,
  citationURL,
  replaceCitations
} from "#renderer/content/citation/source.ts"

const CITATION_HOST_SELECTOR = '[data-slot="markdown-citation"]'
const PASSAGE_SELECTOR = "p, li, td"

/** Inserts an empty host element for each citation, and returns the cited sources in the order of the text. */
export function placeCitations(content: DocumentFragment, sources: readonly CitationSource[]) {
  // With no sources nothing can match, so the content isn't walked at all.
  if (sources.length === 0) return []
  if (content.textContent.includes("@")) {
    for (const node of textNodes(content)) {
      const pieces = replaceCitations(node.data, sources, ({ cite }, page) =>
        createHost({ cite, ...(page && { page }) })
      )
      // If no host is among the pieces, the text node stays as it is.
      if (pieces.some((piece) => piece instanceof Node)) node.replaceWith(...pieces)
    }
  }
  for (const passage of content.querySelectorAll(PASSAGE_SELECTOR)) {
    // Where passages nest, only the innermost is searched: for a p inside an li, the p gets the
    // hosts and the li is passed over.
    if (!passage.closest("pre, code") && !passage.querySelector(PASSAGE_SELECTOR)) appendMatches(passage, sources)
  }
  return findCitedSources(content, sources)
}

/**
 * A host with a cite is resolved by that alone, and others by the source's identity. The result is
 * undefined if the list has no such source, and findCitedSources then drops the host.
 */
export function sourceOfHost({ dataset }: HTMLElement, sources: readonly CitationSource[]) {
  const { cite, source: identity } = dataset
  return sources.find((source) => (cite ? source.cite === cite : citationIdentity(source) === identity))
}

function appendMatches(passage: Element, sources: readonly CitationSource[]) {
  // Joined without a separator below, so a title that is partly in italics is still searched as
  // one string.
  const text = textNodes(passage).map((node) => node.data)
  const links = [...passage.querySelectorAll("a")].filter((link) => !link.closest("code"))
  const addresses = links.map((link) => citationURL(link.href))
  // Earlier sources aren't matched by text or link, but a marker can still cite them.
  const currentSources = sources.filter(({ earlier }) => !earlier)
  const linkedSources = currentSources.filter(({ url }) => url && addresses.includes(url))
  // Read before anything is appended, so a source that a marker already cites in this passage gets
  // no second host.
  const alreadyCited = findCitedSources(passage, sources)
  for (const source of new Set([...citationMatches(text.join(""), currentSources), ...linkedSources])) {
    if (!alreadyCited.includes(source)) passage.append(createHost({ source: citationIdentity(source) }))
  }
}

const findCitedSources = (parent: ParentNode, sources: readonly CitationSource[]) =>
  [...parent.querySelectorAll<HTMLElement>(CITATION_HOST_SELECTOR)].flatMap((host) => sourceOfHost(host, sources) ?? [])

/**
 * Returns a finished list, so that callers can replace nodes without disturbing the walk.
 */
function textNodes(parent: Node) {
  const walker = document.createTreeWalker(parent, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    if (!node.parentElement?.closest("pre, code, svg")) nodes.push(node)
  }
  return nodes
}

function createHost(citation: { cite: string; page?: string } | { source: string }) {
  const host = document.createElement("span")
  // A dataset turns values into strings, so an undefined page would be stored as a word. That is
  // why placeCitations leaves the key out.
  Object.assign(host.dataset, { slot: "markdown-citation" }, citation)
  return host
}
