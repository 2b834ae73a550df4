import type { Injected } from "#desktop/workbench/injected/contract.ts"

/** The lists of files. The one of the LaTeX page has no class, so "qv-latex-sidebar" is added to it. */
const SIDEBARS = ".lambrek-workspace__sources, .lambrek-landing-sidebar, .qv-latex-sidebar"
const LATEX_SIDEBAR = ".lambrek-workspace > div > aside"
const TOOLBARS = ".lambrek-editor-toolbar, .lambrek-deck-toolbar"
const EDITORS = '.ProseMirror, .cm-content, [contenteditable="true"]'

/** The product's buttons that collapse and expand its list of files. */
const COLLAPSE_BUTTONS =
  '.lambrek-sources__toggle, .lambrek-tree__collapse-toggle, .lambrek-landing-sidebar-toggle, button[aria-label="收起侧边栏"]'
const EXPAND_BUTTON = 'button[aria-label="展开侧边栏"]'

/** When one of these elements is added or removed, the layout is updated. */
const STRUCTURE = [
  ".qv-control",
  SIDEBARS,
  LATEX_SIDEBAR,
  ".lambrek-workspace > div > main",
  TOOLBARS,
  ".lambrek-workspace, .lambrek-workspace__editor, .lambrek-tabs, .ant-tabs-nav-wrap",
  ".lambrek-landing-sidebar__header-actions",
  'span[role="status"][aria-live="polite"], [role="separator"]',
  COLLAPSE_BUTTONS,
  EXPAND_BUTTON
].join()

const CLEANUP = "qv-lambrek-cleanup"
/** Marks the buttons that collapse the list of files. */
const COLLAPSE = "data-qv-files-collapse"
const TOOLS_KEY = "quorvel.lambrek.editor-tools"
const DEBOUNCE_MS = 120

/**
 * Adds the desktop's buttons to a writing page, which collapse its list of files and its toolbar. The state is kept in
 * attributes of the root element, to which the desktop's style sheet refers.
 */
const installSidebar: Injected<"writing-sidebar"> = (labels) => {
  const root = document.documentElement
  // Removes an earlier installation.
  root.dispatchEvent(new Event(CLEANUP))
  root.dataset["qvLambrek"] = ""

  const controls = new Set<Element>()
  const pressedButtons = new WeakSet<Element>()
  const controller = new AbortController()
  const { signal } = controller
  let isFolded = true
  let showsTools = readTools()
  let timer: ReturnType<typeof setTimeout> | undefined

  function updateLayout() {
    timer = undefined
    root.dataset["qvFiles"] = isFolded ? "folded" : "shown"
    root.dataset["qvTools"] = showsTools ? "shown" : "folded"
    if (location.pathname === "/latex") document.querySelector(LATEX_SIDEBAR)?.classList.add("qv-latex-sidebar")
    document.querySelectorAll(SIDEBARS).forEach(addSidebarButtons)
    // The product may have stored its own list as collapsed.
    if (!isFolded) pressOnce(EXPAND_BUTTON)

    for (const toolbar of document.querySelectorAll(TOOLBARS)) {
      addButton(toolbar, "qv-editor-tools-toggle", labels.tools, "up", toggleTools)
      addButton(toolbar.parentElement, "qv-editor-tools-restore", labels.tools, "down", toggleTools)
    }
    const strip = document.querySelector(".lambrek-tabs")
    addButton(strip, "qv-editor-tools-reopen", labels.tools, "down", toggleTools)
    addButton(strip, "qv-lambrek-close", labels.back, "cross", requestClose)
    addButton(strip, "qv-lambrek-back", labels.back, "left", goBack)
    // Ignores the changes that were made here.
    observer.takeRecords()
  }

  function addSidebarButtons(sidebar: Element) {
    sidebar.ariaLabel ??= labels.title
    const buttons = sidebar.querySelectorAll(COLLAPSE_BUTTONS)
    if (buttons.length === 0) addButton(sidebar, "qv-files-fallback", labels.collapse, "left")
    for (const button of [...buttons, ...sidebar.querySelectorAll(".qv-files-fallback")])
      button.toggleAttribute(COLLAPSE, true)
    addButton(sidebar, "qv-files-toggle", labels.expand, "right")
  }

  function addButton(host: Element | null, name: string, label = "", icon: Icon, act?: () => void) {
    if (!host || host.querySelector(`:scope > .${name}`)) return
    const button = createButton(name, label, icon)
    if (act) button.addEventListener("click", act)
    host.prepend(button)
    controls.add(button)
  }

  function toggleTools() {
    showsTools = !showsTools
    storeTools(showsTools)
    updateLayout()
  }

  function pressOnce(selector: string) {
    const button = document.querySelector<HTMLElement>(selector)
    if (!button || pressedButtons.has(button)) return
    pressedButtons.add(button)
    button.click()
  }

  function foldFiles(event: MouseEvent) {
    const button = event.target instanceof Element && event.target.closest(`[${COLLAPSE}], .qv-files-toggle`)
    if (!button || !button.closest(SIDEBARS)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    isFolded = button.hasAttribute(COLLAPSE)
    updateLayout()
  }

  function remove() {
    controller.abort()
    observer.disconnect()
    clearTimeout(timer)
    for (const button of controls) button.remove()
    for (const button of document.querySelectorAll(`[${COLLAPSE}]`)) button.removeAttribute(COLLAPSE)
    delete root.dataset["qvFiles"]
    delete root.dataset["qvTools"]
  }

  const observer = new MutationObserver((records) => {
    if (records.some(isStructural)) timer ??= setTimeout(updateLayout, DEBOUNCE_MS)
  })
  observer.observe(document.body, { childList: true, subtree: true })
  root.addEventListener(CLEANUP, remove, { signal })
  addEventListener("pagehide", remove, { signal })
  document.addEventListener("click", foldFiles, { capture: true, signal })
  updateLayout()
}
export default installSidebar

/** Whether a change affects the layout. Typing changes only elements of the editor. */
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
    // Without storage, the choice is kept only for this page.
  }
}

const ICONS = { chevron: "m6 15 6-6 6 6", cross: "M6 6l12 12M18 6 6 18" }
const ROTATIONS = { up: 0, right: 90, down: 180, left: 270 }

type Icon = keyof typeof ROTATIONS | "cross"

function createButton(name: string, label: string, icon: Icon) {
  const button = document.createElement("button")
  button.type = "button"
  button.className = `qv-control ${name}`
  button.ariaLabel = button.title = label
  button.append(createIcon(icon))
  return button
}

function createIcon(icon: Icon) {
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg")
  const path = document.createElementNS("http://www.w3.org/2000/svg", "path")
  const attributes = { viewBox: "0 0 24 24", fill: "none", stroke: "currentColor", "stroke-width": "1.75" }
  for (const [name, value] of Object.entries(attributes)) svg.setAttribute(name, value)
  svg.ariaHidden = "true"
  if (icon !== "cross") svg.style.rotate = `${ROTATIONS[icon]}deg`
  path.setAttribute("d", icon === "cross" ? ICONS.cross : ICONS.chevron)
  svg.append(path)
  return svg
}

/** Goes from a document to the list of documents, and from there back in the history. */
function goBack() {
  const url = new URL(location.href)
  if (!url.searchParams.has("doc") && url.pathname !== "/latex") {
    if (history.length > 1) history.back()
    return
  }
  url.pathname = "/"
  for (const name of ["doc", "project", "file"]) url.searchParams.delete(name)
  url.searchParams.set("embed", "1")
  location.assign(url)
}

/**
 * The desktop closes the panel when it sees "qv-close". The address is restored, because the page can be shown again.
 */
function requestClose() {
  const { href } = location
  const url = new URL(href)
  url.searchParams.set("qv-close", "1")
  history.replaceState(history.state, "", url)
  history.replaceState(history.state, "", href)
}
