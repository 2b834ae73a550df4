// Builds the HTML documents for the preview frames. Inserts text by position, because `replace` would expand a "$&" in
// it.

export const WHEEL_MESSAGE = "kestrune:artifact-wheel"

const VIEWPORT = '<meta name="viewport" content="width=device-width, initial-scale=1.0">'

export const wrapSvgInHtml = (svg: string) => `<!DOCTYPE html>
<html><head><meta charset="utf-8"><style>
html, body { width: 100%; height: 100%; margin: 0; padding: 0; overflow: hidden; background: transparent }
body { display: flex; align-items: center; justify-content: center }
svg { max-width: 100%; max-height: 100% }
</style></head><body>${svg}</body></html>`

export function wrapHtmlWithViewport(html: string) {
  if (!html || /<meta\s[^>]*name\s*=\s*["']viewport["']/i.test(html)) return html
  return (
    insertAfter(html, /<head(\s[^>]*)?>/i, `\n${VIEWPORT}`) ??
    insertAfter(html, /<html(\s[^>]*)?>/i, `\n<head>${VIEWPORT}</head>`) ??
    `<!DOCTYPE html>\n<html><head>${VIEWPORT}</head><body>${html}</body></html>`
  )
}

/** Adds the script after the doctype. In front of it, the page would fall back to quirks mode. */
export const withArtifactScroll = (html: string) =>
  insertAfter(html, /(?=<\/head\s*>)/i, WHEEL_SCRIPT) ??
  insertAfter(html, /<!doctype[^>]*>/i, WHEEL_SCRIPT) ??
  WHEEL_SCRIPT + html

function insertAfter(text: string, pattern: RegExp, addition: string) {
  const match = pattern.exec(text)
  if (!match) return undefined
  const end = match.index + match[0].length
  return text.slice(0, end) + addition + text.slice(end)
}

/** Reports wheel events to the conversation. `delta` is 0 if an element in the frame has scrolled. */
const WHEEL_SCRIPT = `<script>
addEventListener("wheel", (event) => {
  if (event.ctrlKey || !event.deltaY) return
  const delta = event.deltaY * [1, 16, innerHeight][event.deltaMode]
  const used = event.composedPath().some((box) => {
    if (!(box instanceof Element)) return false
    if (box !== document.scrollingElement && !/auto|scroll/.test(getComputedStyle(box).overflowY)) return false
    return (delta < 0 ? box.scrollTop : box.scrollHeight - box.clientHeight - box.scrollTop) > 1
  })
  if (!used) event.preventDefault()
  parent.postMessage({ type: "${WHEEL_MESSAGE}", delta: used ? 0 : delta }, "*")
}, { passive: false })
</script>`
