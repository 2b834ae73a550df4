/*
 * Mounts the approval provider over a mocked native bridge, and follows a choice from the
 * controller to the bridge and the page's events. Window events switch the visible conversation,
 * after which useApproval yields another controller. The tests cover drafts, changes during a
 * request, failures and the list of decisions. Messages are compared in Chinese, so they depend on
 * the language of the mounted page.
 */
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import type { ApprovalState } from "#common/bridge/approval.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { captureQuorvelSessionPreparation } from "#renderer/state/tabs/preparation.ts"
import { mount } from "#renderer/test/platform.tsx"
import { ACCOUNT, DIRECTORY, infoOf } from "#renderer/test/shell.ts"
import { useApproval } from "#renderer/workbench/approval/approval-controller.ts"
import type { ApprovalBridge } from "#renderer/workbench/approval/mode.ts"
import { ApprovalProvider } from "#renderer/workbench/approval/provider.tsx"
import type { WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import { ShellProvider } from "#renderer/workbench/shell/shell-context.ts"

const serverURL = "http://127.0.0.1:4000"
const ON: ApprovalState = { enabled: true, records: [] }
const OFF: ApprovalState = { enabled: false, records: [] }

/** Records the events that the page's permissions receive. */
async function openApproval(setMode: ApprovalBridge["setMode"] = async (_, __, enabled) => (enabled ? ON : OFF)) {
  const bridge = { state: vi.fn<ApprovalBridge["state"]>(async () => OFF), setMode: vi.fn(setMode) }
  const native = {
    info: async () => infoOf(ACCOUNT),
    subscribeAccount: () => () => {},
    entryStage: async () => {},
    approval: bridge
  }
  const heard: string[] = []
  let approval!: ReturnType<typeof useApproval>
  function Conversation() {
    approval = useApproval()
    listenTo("quorvel:approval-mode", ({ sessionID, enabled }) => heard.push(`${sessionID} ${enabled}`))
    return undefined
  }
  await mount(() => (
    <ShellProvider bridge={native as unknown as WorkbenchBridge}>
      <ApprovalProvider>
        <Conversation />
      </ApprovalProvider>
    </ShellProvider>
  ))

  async function show(shown: { id: string } | { draftID: string }) {
    // Each conversation has its own controller, so waiting for a different one makes sure that the
    // previous conversation's isn't returned.
    const before = approval()
    // The spread comes last, so a given id replaces the undefined one.
    sendEvent("quorvel:session-changed", { id: undefined, directory: DIRECTORY, serverURL, ...shown })
    await expect.poll(() => approval() !== before && approval()).toBeTruthy()
    return approval()!
  }
  return { bridge, heard, show }
}

/** Follows the steps of a user: the first selection only opens the confirmation. */
function switchOn(approval: Awaited<ReturnType<Awaited<ReturnType<typeof openApproval>>["show"]>>) {
  // Has no effect, because the controller ignores this until the confirmation is open.
  void approval.setEnabled(true)
  approval.setConfirming(true)
  return approval.setEnabled(true)
}

test("a draft's choice is applied to its session before the first prompt, and doesn't affect other drafts", async () => {
  const { bridge, heard, show } = await openApproval()
  const draft = await show({ draftID: "d1" })
  await switchOn(draft)
  // Choosing for a draft reaches neither the bridge nor the page's listeners, as no session exists
  // yet.
  expect([draft.isEnabled(), bridge.setMode.mock.calls.length, heard]).toEqual([true, 0, []])
  expect((await show({ draftID: "d2" })).isEnabled()).toBe(false)

  await captureQuorvelSessionPreparation({ directory: DIRECTORY, draftID: "d2", serverURL })("ses_2")
  expect(heard).toEqual([])
  // The directory given here, not the draft's, must reach the bridge.
  await captureQuorvelSessionPreparation({ directory: DIRECTORY, draftID: "d1", serverURL })("ses_1", "/工作树")
  expect(bridge.setMode).toHaveBeenCalledExactlyOnceWith("ses_1", "/工作树", true)
  // One change is announced twice. If it fails, the second event takes it back, as the test with
  // ses_4 shows.
  expect(heard).toEqual(["ses_1 true", "ses_1 true"])
})

test("sending fails if smart approval can't be turned on, and turning it off meanwhile wins", async () => {
  const answer = Promise.withResolvers<ApprovalState>()
  // The bridge answers without an error but says that approval is still off, which counts as a
  // failure too.
  const { bridge, heard, show } = await openApproval(async () => OFF)
  const draft = await show({ draftID: "d3" })
  await switchOn(draft)
  const prepare = captureQuorvelSessionPreparation({ directory: DIRECTORY, draftID: "d3", serverURL })
  await expect(prepare("ses_3")).rejects.toThrow("无法更改审批方式，请重试。")

  bridge.setMode.mockReturnValueOnce(answer.promise)
  const preparing = prepare("ses_3")
  // The choice changes while the bridge still holds the request to turn it on, so a further call
  // must turn it off before the preparation ends.
  await draft.setEnabled(false)
  answer.resolve(ON)
  await preparing
  expect([bridge.setMode.mock.lastCall?.[2], heard.at(-1)]).toEqual([false, "ses_3 false"])
})

test("if turning smart approval on fails, an error is shown and the user decides again", async () => {
  const { heard, show } = await openApproval(() => Promise.reject(new Error("Approval session unavailable")))
  const approval = await show({ id: "ses_4" })
  await switchOn(approval)
  expect([approval.isEnabled(), approval.state.isConfirming, approval.state.hasFailed]).toEqual([false, true, true])
  expect(heard).toEqual(["ses_4 true", "ses_4 false"])
  approval.close()
  // No confirmation is open now, so the error goes to the details dialog.
  await approval.setEnabled(false)
  await expect.element(page.getByRole("dialog").getByText("无法更改审批方式，请重试。")).toBeVisible()
})

test("the latest five decisions are listed, newest first, and an answer for another conversation is ignored", async () => {
  const { bridge, show } = await openApproval()
  await show({ id: "ses_5" })
  const late = Promise.withResolvers<ApprovalState>()
  // Only the next read gets this promise: the refresh that the event below causes for ses_5.
  bridge.state.mockReturnValueOnce(late.promise)
  sendEvent("quorvel:approval-updated", { sessionID: "ses_5" })
  const records = Array.from({ length: 7 }, (_, number) => ({
    requestID: `per_${number}`,
    decision: "approve_once" as const,
    reason: `第 ${number} 条`,
    applied: number !== 6
  }))
  bridge.state.mockResolvedValue({ enabled: true, records })
  const approval = await show({ id: "ses_6" })
  // Answers the read for ses_5 when ses_6 is visible; the records of ses_6 must stay.
  late.resolve(OFF)
  approval.showDetails()
  await expect.element(page.getByText("第 6 条")).toBeVisible()
  const rows = page.getByRole("dialog").getByRole("listitem").elements()
  // Of the records 0 to 6, the last five are shown as 6 to 2. Number 6 wasn't applied, so it is
  // left to the user in spite of its decision.
  expect(rows.map((row) => row.textContent)).toEqual([
    "由你决定第 6 条",
    "已允许第 5 条",
    "已允许第 4 条",
    "已允许第 3 条",
    "已允许第 2 条"
  ])
})
