import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { control, type Icon } from "#desktop/workbench/injected/writing/control.ts"
import { goBack, requestClose } from "#desktop/workbench/injected/writing/leave.ts"
import {
  COLLAPSE_BUTTONS,
  EDITORS,
  EXPAND_BUTTON,
  LATEX_SIDEBAR,
  SIDEBARS,
  STRUCTURE,
  TOOLBARS
} from "#desktop/workbench/injected/writing/structure.ts"

const CLEANUP = "qv-lambrek-cleanup"
/** Marks whatever folds the list of files away. */
const COLLAPSE = "data-qv-files-collapse"
const TOOLS_KEY = "quorvel.lambrek.editor-tools"
const DEBOUNCE_MS = 120

/**
 * Gives a writing page the desktop's controls, by which its list of files and its toolbar fold away. What is folded
 * stands in attributes of the root element, and the desktop's style sheet goes by them: no style of the page is changed.
 */
const installSidebar: Injected<"writing-sidebar"> = (labels) => {
  const root = document.documentElement
  // An earlier installation removes itself.
  root.dispatchEvent(new Event(CLEANUP))
  root.dataset["qvLambrek"] = ""

  const controls = new Set<Element>()
  const pressed = new WeakSet<Element>()
  const installed = new AbortController()
  const { signal } = installed
  let isFolded = true
  let showsTools = readTools()
  let timer: ReturnType<typeof setTimeout> | undefined

  function layOut() {
    timer = undefined
    root.dataset["qvFiles"] = isFolded ? "folded" : "shown"
    root.dataset["qvTools"] = showsTools ? "shown" : "folded"
    if (location.pathname === "/latex") document.querySelector(LATEX_SIDEBAR)?.classList.add("qv-latex-sidebar")
    document.querySelectorAll(SIDEBARS).forEach(equipSidebar)
    // The product may have folded its list by itself on an earlier visit.
    if (!isFolded) pressOnce(EXPAND_BUTTON)

    for (const toolbar of document.querySelectorAll(TOOLBARS)) {
      add(toolbar, "qv-editor-tools-toggle", labels.tools, "up", toggleTools)
      add(toolbar.parentElement, "qv-editor-tools-restore", labels.tools, "down", toggleTools)
    }
    const strip = document.querySelector(".lambrek-tabs")
    add(strip, "qv-editor-tools-reopen", labels.tools, "down", toggleTools)
    add(strip, "qv-lambrek-close", labels.back, "cross", requestClose)
    add(strip, "qv-lambrek-back", labels.back, "left", goBack)
    // It must not hear of what was done here.
    observer.takeRecords()
  }

  function equipSidebar(sidebar: Element) {
    sidebar.ariaLabel ??= labels.title
    const buttons = sidebar.querySelectorAll(COLLAPSE_BUTTONS)
    if (buttons.length === 0) add(sidebar, "qv-files-fallback", labels.collapse, "left")
    for (const button of [...buttons, ...sidebar.querySelectorAll(".qv-files-fallback")])
      button.toggleAttribute(COLLAPSE, true)
    add(sidebar, "qv-files-toggle", labels.expand, "right")
  }

  function add(host: Element | null, name: string, label = "", icon: Icon, act?: () => void) {
    if (!host || host.querySelector(`:scope > .${name}`)) return
    const button = control(name, label, icon)
    if (act) button.addEventListener("click", act)
    host.prepend(button)
    controls.add(button)
  }

  function toggleTools() {
    showsTools = !showsTools
    storeTools(showsTools)
    layOut()
  }

  function pressOnce(selector: string) {
    const button = document.querySelector<HTMLElement>(selector)
    if (!button || pressed.has(button)) return
    pressed.add(button)
    button.click()
  }

  function foldFiles(event: MouseEvent) {
    const button = event.target instanceof Element && event.target.closest(`[${COLLAPSE}], .qv-files-toggle`)
    if (!button || !button.closest(SIDEBARS)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    isFolded = button.hasAttribute(COLLAPSE)
    layOut()
  }

  function remove() {
    installed.abort()
    observer.disconnect()
    clearTimeout(timer)
    for (const button of controls) button.remove()
    for (const button of document.querySelectorAll(`[${COLLAPSE}]`)) button.removeAttribute(COLLAPSE)
    delete root.dataset["qvFiles"]
    delete root.dataset["qvTools"]
  }

  const observer = new MutationObserver((records) => {
    if (records.some(isStructural)) timer ??= setTimeout(layOut, DEBOUNCE_MS)
  })
  observer.observe(document.body, { childList: true, subtree: true })
  root.addEventListener(CLEANUP, remove, { signal })
  addEventListener("pagehide", remove, { signal })
  document.addEventListener("click", foldFiles, { capture: true, signal })
  layOut()
}
export default installSidebar

/** Typing changes the editor's elements all the time, and never the layout. */
function isStructural({ target, addedNodes, removedNodes }: MutationRecord) {
  if (!(target instanceof Element) || target.closest(EDITORS)) return false
  const isPart = (node: Node) => node instanceof Element && (node.matches(STRUCTURE) || !!node.querySelector(STRUCTURE))
  return target.matches(STRUCTURE) || [...addedNodes, ...removedNodes].some(isPart)
}

function readTools() {
  try {
    return localStorage.getItem(TOOLS_KEY) !== "false"
  } catch {
    return true
  }
}

function storeTools(areShown: boolean) {
  try {
    localStorage.setItem(TOOLS_KEY, String(areShown))
  } catch {
    // Then the choice holds for this page.
  }
}
