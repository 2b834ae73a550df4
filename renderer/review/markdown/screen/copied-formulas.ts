/**
 * What she copies holds a formula's source. The pieces that it is drawn with lie in another order: in another program, a
 * fraction would stand on its head. To be called before the browser copies the selection.
 */
export function copyFormulasAsSource() {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return
  const range = selection.getRangeAt(0)
  for (const host of document.querySelectorAll("[data-formula]")) {
    const source = host.querySelector("annotation")?.textContent
    if (!source || !selection.containsNode(host, true)) continue
    if (host.contains(range.startContainer)) range.setStartBefore(host)
    if (host.contains(range.endContainer)) range.setEndAfter(host)
    const drawn = [...host.childNodes]
    const mark = host.querySelector(".katex-display") ? "$$" : "$"
    host.replaceChildren(mark + source + mark)
    // Runs before the next picture of the page.
    requestAnimationFrame(() => host.replaceChildren(...drawn))
  }
}
