// Runs in every product page of a tab before the page itself, in a world of its own.

import { contextBridge, ipcRenderer } from "electron"
import { FROM_PAGE, TARGET_ARGUMENT, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"
import { installWritingSelectionInput } from "#desktop/workbench/injected/bridge/selection.ts"

const savers = new Set<() => unknown>()
const argument = process.argv.find((argument) => argument.startsWith(TARGET_ARGUMENT))

contextBridge.exposeInMainWorld("qvWorkspace", {
  targetID: argument?.slice(TARGET_ARGUMENT.length) || null,
  /** Asks for another target of the product in a tab of its own. */
  open: (targetID: string, title?: string) => ipcRenderer.send(FROM_PAGE.open, { targetID, title }),
  /** What has changed of { dirty, title }. */
  report: (state: unknown) => ipcRenderer.send(FROM_PAGE.state, state),
  /** The handler saves, and answers true when everything is saved. Answers the function that removes it. */
  onSave(handler: () => unknown) {
    const save = async () => handler()
    savers.add(save)
    return () => void savers.delete(save)
  }
})

// Whatever was unsaved has gone with the document before.
ipcRenderer.send(FROM_PAGE.state, { dirty: false })

ipcRenderer.on(TO_PAGE.save, async (_, requestID: string) => {
  ipcRenderer.send(FROM_PAGE.saving, requestID)
  const outcomes = await Promise.allSettled([...savers].map((save) => save()))
  const isSaved = outcomes.length > 0 && outcomes.every((outcome) => "value" in outcome && outcome.value === true)
  ipcRenderer.send(FROM_PAGE.saved, requestID, isSaved)
})

installWritingSelectionInput()
