// Returns whether a page has drawn something visible. In a hidden window, the next animation frame may never come.

export default function drawn(): boolean | Promise<boolean> {
  if (!document.body?.innerText.trim() && !document.querySelector("svg, img, canvas")) return false
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve, 0, true))
    setTimeout(resolve, 100, true)
  })
}
