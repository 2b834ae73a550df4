import type { ColorMode, Injected } from "#desktop/workbench/injected/contract.ts"
import { installWritingDock } from "#desktop/workbench/injected/writing/dock.ts"
import { writingDockCss, writingThemeCss } from "#desktop/workbench/injected/writing/style.ts"

const STYLE_ID = "qv-writing-theme"
/** The storage key of the product's own theme. */
const STORAGE_KEY = "lambrek.theme"

/** Applies the desktop's colours, which the product's own theme switch can't change. */
const theme: Injected<"writing-theme"> = (mode) => {
  const root = document.documentElement
  root.dataset["qvColorScheme"] = mode
  root.style.colorScheme = mode
  styleElement().textContent = writingThemeCss + writingDockCss
  installWritingDock()

  applyThemeAttribute()
  if (!("qvThemeBound" in root.dataset)) {
    root.dataset["qvThemeBound"] = ""
    new MutationObserver(applyThemeAttribute).observe(root, { attributeFilter: ["data-theme"] })
  }
  storeTheme(mode)
}
export default theme

/** Writes the attribute only if it differs, because each write triggers the observer again. */
function applyThemeAttribute() {
  const { dataset } = document.documentElement
  if (dataset["qvColorScheme"] !== "dark") delete dataset["theme"]
  else if (dataset["theme"] !== "dark") dataset["theme"] = "dark"
}

const styleElement = () =>
  document.getElementById(STYLE_ID) ??
  document.head.appendChild(Object.assign(document.createElement("style"), { id: STYLE_ID }))

/** Stores the theme. Browsers send "storage" events only to other documents, so this one gets it from here. */
function storeTheme(newValue: ColorMode) {
  try {
    const oldValue = localStorage.getItem(STORAGE_KEY)
    localStorage.setItem(STORAGE_KEY, newValue)
    dispatchEvent(new StorageEvent("storage", { key: STORAGE_KEY, oldValue, newValue, storageArea: localStorage }))
  } catch {
    // The colours also work without storage.
  }
}
