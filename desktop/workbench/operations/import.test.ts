/*
 * Runs the document import with mocked dialogs, a real temporary folder and a test cloud that
 * records requests. The tests change a shared state object, from which the runtime reads its
 * account and the window its closed flag. Changing it while a dialog is open imitates a switch, a
 * sign-out or a closed window at that moment.
 */
import { EventEmitter } from "node:events"
import type { MessageBoxOptions } from "electron"
import { expect, onTestFinished, test, vi } from "vitest"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { createDesktopDocumentImport } from "#desktop/workbench/operations/import.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { scratchFolder } from "#test/scratch.ts"

vi.setConfig({ testTimeout: 30_000 })

async function start() {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const client = await signedInClient(cloud)
  const { userID, account } = await client.status()
  const state: { account: DesktopAccount | null; isClosed: boolean } = {
    account: { userID, account, name: "", backend: client.backend },
    isClosed: false
  }
  // Thirty files are more than the confirmation lists, so the cut and the "…" line both show.
  const folder = scratchFolder(Object.fromEntries(Array.from({ length: 30 }, (_, index) => [`${index}.tex`, ""])))
  const dialog = {
    showOpenDialog: vi.fn(async () => ({ canceled: false, filePaths: [folder] })),
    showMessageBox: vi.fn(async (_: unknown, __: MessageBoxOptions) => ({ response: 0 }))
  }
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => state.isClosed })
  const adoption = { current: () => state.account, generation: () => 0 }
  const runtime = Promise.resolve({ client, adoption, sync: { ensure: async () => state.account } })
  const action = createDesktopDocumentImport(runtime, dialog, () => {})
  return { cloud, state, dialog, window, run: () => action(window, "latex-folder") }
}

test("a window runs one import at a time, and its confirmation lists the first twelve files, sorted by name", async () => {
  const { dialog, window, run } = await start()
  // The first call marks the window as busy before its first await, so the second one, made in the
  // same tick, already finds the mark.
  const [first, second] = await Promise.all([run(), run()])
  expect([first, second]).toMatchObject([{ status: "complete", documents: [{ kind: "latex" }] }, { status: "busy" }])
  const [summary, ...listed] = dialog.showMessageBox.mock.lastCall?.[1].detail?.split("\n") ?? []
  expect(summary).toContain("30")
  // The names come in numeric order, 0 to 11; plain string order would put 10.tex right after
  // 1.tex.
  expect(listed).toEqual([...Array.from({ length: 12 }, (_, index) => `${index}.tex`), "…"])
  expect(window.listenerCount("closed")).toBe(0)

  // Button 1 is Cancel. The run also shows that the window is free again after the first import.
  dialog.showMessageBox.mockResolvedValue({ response: 1 })
  expect(await run()).toMatchObject({ documents: [], notSubmitted: [expect.any(String)] })
})

test.for([
  ["showOpenDialog", "switch", "account-changed"],
  ["showOpenDialog", "sign-out", "login"],
  ["showOpenDialog", "close", "cancelled"],
  ["showMessageBox", "switch", "account-changed"],
  ["showMessageBox", "close", "complete"]
] as const)("nothing is imported if, during %s, there is a %s", async ([open, event, status]) => {
  const { cloud, state, dialog, run } = await start()
  // One object has the fields of both dialogs' results, so it can answer either. Its response 0
  // means Import, so a refusal can come only from the event.
  const answer = { ...(await dialog.showOpenDialog()), response: 0 }
  dialog[open].mockImplementation(async () => {
    // No "closed" event is emitted here, so it is the isDestroyed checks that have to stop the
    // import, not the abort signal.
    if (event === "close") state.isClosed = true
    else state.account = event === "switch" && state.account ? { ...state.account, userID: "other" } : null
    return answer
  })
  // A window closed during the confirmation still gives "complete", because the refused approval
  // ends the batch without an error and the account is unchanged.
  expect((await run()).status).toBe(status)
  expect(cloud.requests).toEqual([])
})
