// The preload script for pages of web products in tabs. It runs in an isolated world.

import { contextBridge, ipcRenderer } from "electron"
import { FROM_PAGE, TARGET_ARGUMENT, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"
import { installWritingSelectionInput } from "#desktop/workbench/injected/bridge/selection.ts"

const savers = new Set<() => unknown>()
const argument = process.argv.find((argument) => argument.startsWith(TARGET_ARGUMENT))

contextBridge.exposeInMainWorld("qvWorkspace", {
  targetID: argument?.slice(TARGET_ARGUMENT.length) || null,
  /** Opens another document or project of the product in a new tab. */
  open: (targetID: string, title?: string) => ipcRenderer.send(FROM_PAGE.open, { targetID, title }),
  /** Reports changes of `dirty` and `title`. */
  report: (state: unknown) => ipcRenderer.send(FROM_PAGE.state, state),
  /**
   * Registers a handler that saves, and returns true if everything is saved. Returns a function that removes the
   * handler.
   */
  onSave(handler: () => unknown) {
    const save = async () => handler()
    savers.add(save)
    return () => void savers.delete(save)
  }
})

// This is a new document, so there are no unsaved changes.
ipcRenderer.send(FROM_PAGE.state, { dirty: false })

ipcRenderer.on(TO_PAGE.save, async (_, requestID: string) => {
  ipcRenderer.send(FROM_PAGE.saving, requestID)
  const outcomes = await Promise.allSettled([...savers].map((save) => save()))
  const isSaved = outcomes.length > 0 && outcomes.every((outcome) => "value" in outcome && outcome.value === true)
  ipcRenderer.send(FROM_PAGE.saved, requestID, isSaved)
})

installWritingSelectionInput()
