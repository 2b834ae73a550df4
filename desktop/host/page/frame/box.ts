// Shared by dialogs and menus: their styles, a function to create elements, and a modal layer above all pages.

const styles = ["/font/inter/index.css", "/font/noto-sans-sc/index.css", "/box.css"].map(
  (href) =>
    new Promise((done) =>
      document.head.append(element("link", { rel: "stylesheet", href, onload: done, onerror: done }))
    )
)

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string | false | undefined)[]
): HTMLElementTagNameMap[Tag] {
  const created = Object.assign(document.createElement(tag), properties)
  created.append(...children.filter((child) => child !== false && child !== undefined))
  return created
}

/** Returns a Lucide icon in the colour of the text. */
export function icon(name: string): HTMLElement {
  const created = element("span", { className: "icon", ariaHidden: "true" })
  created.style.maskImage = `url(/icon/${name}.svg)`
  return created
}

/**
 * Shows a dialog until it is closed by Escape, `close()` or the main process. The focus then returns to the previous
 * element.
 */
export async function showModal(box: string, dialog: HTMLDialogElement): Promise<{ closed: Promise<void> }> {
  await Promise.all(styles)
  const { promise: closed, resolve } = Promise.withResolvers<void>()
  const opener = document.activeElement
  const dismiss = () => {
    dialog.close()
    // The event "close" comes with the next frame, and another dialog may open before.
    dialog.remove()
  }
  addEventListener(`dismiss ${box}`, dismiss)
  dialog.addEventListener("close", () => {
    removeEventListener(`dismiss ${box}`, dismiss)
    dialog.remove()
    if (opener instanceof HTMLElement) opener.focus()
    resolve()
  })
  document.body.append(dialog)
  dialog.showModal()
  return { closed }
}

/**
 * From the last element, Tab continues with the first one, and Shift+Tab the other way round. The browser's own buttons
 * would follow otherwise, also after a click on a text or in a menu that has just opened, where no element is chosen yet.
 */
addEventListener("keydown", (event) => {
  if (event.key !== "Tab") return
  const elements = document.querySelectorAll<HTMLElement>("dialog:last-of-type :not(:disabled)")
  const stops = [...elements].filter(({ tabIndex }) => tabIndex >= 0)
  const index = stops.findIndex((stop) => stop === document.activeElement)
  const hasNext = event.shiftKey ? index > 0 : index < stops.length - 1
  const start = stops.at(event.shiftKey ? -1 : 0)
  if (hasNext || !start) return
  event.preventDefault()
  start.focus()
})

/** Ignores the Enter key that confirms a word in an input method. */
export function onEnter(act: () => void) {
  return (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.isComposing) return
    event.preventDefault()
    act()
  }
}
