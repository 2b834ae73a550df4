/*
 * Sorts inline code into web addresses, paths and the rest by its text alone, and records the kind
 * on the element for markInlineCode.
 */
import { isWebAddress } from "#common/network/web-address.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { citationURL } from "#renderer/content/citation/source.ts"

/** Marks inline code with its kind, and turns a web address into a link. */
export function markInlineCode(code: HTMLElement) {
  const text = code.textContent.trim()
  const kind = inlineCodeKind(text)
  if (kind) code.dataset["inlineCodeKind"] = kind
  // An address with a space in it keeps its kind but gets no link.
  const href = kind === "url" && !/\s/.test(text) && citationURL(text)
  if (!href || code.closest("a")) return
  const link = Object.assign(document.createElement("a"), { href, target: "_blank", rel: "noopener noreferrer" })
  link.className = "external-link"
  // The link must take the code's place first. Once the code is inside the link, it can't be
  // replaced by it.
  code.replaceWith(link)
  link.append(code)
}

export function inlineCodeKind(text: string) {
  if (isWebAddress(text)) return "url"
  const otherScheme = /^[a-z][a-z\d+.-]*:\/\//i
  // Matches "/" and "/review", while "/usr/bin" has a second slash and goes on to count as a path.
  const slashCommand = /^\/([a-z][a-z\d-]*)?$/i
  if (otherScheme.test(text) || slashCommand.test(text) || /[\s()[\]{}*+=<>|&^"';]/.test(text)) return undefined
  return /[/\\]/.test(text) || hasPathExtension(text) || hasPathFileName(text) ? "path" : undefined
}

const hasPathExtension = (text: string) => text.includes(".") && artifactKind(text) !== undefined

const hasPathFileName = (text: string) => /^(Makefile|Dockerfile|README|LICENSE|\.git\w+|\.\w+rc)$/.test(text)
