// Sends instructions from the selection toolbar of a writing page to the desktop's agent.

import { ipcRenderer } from "electron"
import type { TabLabels } from "#common/bridge/tabs.ts"
import { FROM_PAGE, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"

const TOOLBAR = ".lambrek-selection-toolbar"
/** The chips with instructions for the agent. Those that convert or comment on the text are handled by the product. */
const CHIP = `${TOOLBAR}__chip:not(${TOOLBAR}__chip--convert, ${TOOLBAR}__chip--comment)`
const STATUS = "data-qv-selection-status"
/** The key code of browsers for keys that an input method (IME) handles. */
const COMPOSING_KEY = 229

export function installWritingSelectionInput() {
  let labels: Partial<TabLabels> = {}
  /** The last selection, as JSON. */
  let selectionJson: string | undefined
  let isSending = false

  ipcRenderer.on(TO_PAGE.labels, (_, newLabels: TabLabels) => void (labels = newLabels))
  for (const name of ["show-pill", "open"]) {
    addEventListener(`lambrek-selection:${name}`, (event) => {
      selectionJson = event instanceof CustomEvent ? jsonOf(event.detail) : undefined
    })
  }

  document.addEventListener("keydown", onKey, true)
  document.addEventListener("click", onClick, true)

  function onKey(event: KeyboardEvent) {
    const { key, isComposing, keyCode, target } = event
    if (key !== "Enter" || isComposing || keyCode === COMPOSING_KEY || !(target instanceof HTMLInputElement)) return
    const toolbar = target.closest(TOOLBAR)
    if (toolbar && inputOf(toolbar) === target) sendInstruction(event, toolbar, target.value)
  }

  function onClick(event: MouseEvent) {
    const button = event.target instanceof Element && event.target.closest("button")
    const toolbar = button && button.closest(TOOLBAR)
    if (!toolbar || button.disabled) return
    if (button.matches(".ant-btn-primary")) sendInstruction(event, toolbar, inputOf(toolbar)?.value ?? "")
    else if (button.matches(CHIP)) sendInstruction(event, toolbar, button.textContent)
  }

  /** Sends an instruction, and stops the event. If there is nothing to send, the product handles the event. */
  function sendInstruction(event: Event, toolbar: Element, text: string) {
    const instruction = text.trim()
    if (!labels.inputFailed || !selectionJson || !instruction) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!isSending) void send(toolbar, instruction, selectionJson)
  }

  async function send(toolbar: Element, instruction: string, selection: string) {
    isSending = true
    toolbar.querySelector(`[${STATUS}]`)?.remove()
    toolbar.ariaBusy = "true"
    const isAccepted = await ipcRenderer
      .invoke(FROM_PAGE.selectionInput, { instruction, selection: JSON.parse(selection) })
      .catch(() => false)
    isSending = false
    toolbar.ariaBusy = null
    if (!isAccepted) return showFailure(toolbar)

    // Closes the toolbar, unless the user has already selected other text or typed the next instruction.
    const typed = inputOf(toolbar)?.value.trim()
    if (selectionJson === selection && (!typed || typed === instruction))
      toolbar.querySelector<HTMLElement>(`${TOOLBAR}__close-btn`)?.click()
  }

  function showFailure(toolbar: Element) {
    const status = document.createElement("output")
    status.setAttribute(STATUS, "")
    status.role = "alert"
    status.textContent = labels.inputFailed ?? ""
    toolbar.append(status)
  }
}

const inputOf = (toolbar: Element) => toolbar.querySelector("input")

function jsonOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined
  }
}
