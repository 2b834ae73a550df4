import type { ColorMode, Injected } from "#desktop/workbench/injected/contract.ts"
import { installWritingDock } from "#desktop/workbench/injected/writing/dock.ts"
import { writingDockCss, writingThemeCss } from "#desktop/workbench/injected/writing/style.ts"

const STYLE_ID = "qv-writing-theme"
/** Under which the product remembers its own theme. */
const STORAGE_KEY = "lambrek.theme"

/** Imposes the desktop's colours. The product's own switch can't leave them. */
const theme: Injected<"writing-theme"> = (mode) => {
  const root = document.documentElement
  root.dataset["qvColorScheme"] = mode
  root.style.colorScheme = mode
  styleElement().textContent = writingThemeCss + writingDockCss
  installWritingDock()

  impose()
  if (!("qvThemeBound" in root.dataset)) {
    root.dataset["qvThemeBound"] = ""
    new MutationObserver(impose).observe(root, { attributeFilter: ["data-theme"] })
  }
  remember(mode)
}
export default theme

/** Writes only what differs, or the observer would hear of it again. */
function impose() {
  const { dataset } = document.documentElement
  if (dataset["qvColorScheme"] !== "dark") delete dataset["theme"]
  else if (dataset["theme"] !== "dark") dataset["theme"] = "dark"
}

const styleElement = () =>
  document.getElementById(STYLE_ID) ??
  document.head.appendChild(Object.assign(document.createElement("style"), { id: STYLE_ID }))

/** A browser tells only other documents of a change, so the page is told by hand. */
function remember(newValue: ColorMode) {
  try {
    const oldValue = localStorage.getItem(STORAGE_KEY)
    localStorage.setItem(STORAGE_KEY, newValue)
    dispatchEvent(new StorageEvent("storage", { key: STORAGE_KEY, oldValue, newValue, storageArea: localStorage }))
  } catch {
    // Without storage the colours hold all the same.
  }
}
