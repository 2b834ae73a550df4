/** With the focus in none of the pages that show, the browser drops whatever is typed. The first page is the app's. */
export function keepFocus(): void {
  const holder = document.activeElement
  if (holder === document.body || !holder?.checkVisibility({ visibilityProperty: true }))
    document.querySelector("controlledframe")?.focus()
}
