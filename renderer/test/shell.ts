// The workbench's controller with a simulated main process.

import { expect, onTestFinished, vi } from "vitest"
import type { DesktopAccount, DesktopInfo } from "#common/bridge/account.ts"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { ShownConversation } from "#renderer/platform/event/session.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { mountValue } from "#renderer/test/platform.tsx"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { createShellController } from "#renderer/workbench/shell/shell-controller.ts"

/**
 * Runs the shell's controller against a bridge made of plain functions, so that tests need no main
 * process. A test can replace members of the bridge, announce a conversation as the page would, or
 * report another account as the main process would. The controller's subscriptions end up in a set
 * that `report` goes through, and the entry stages it sends are collected in a list. Mounting
 * waits until the controller is ready, unless the test supplies its own `info`.
 */
export const ACCOUNT: DesktopAccount = { userID: "u1", backend: "https://b.test", account: "li@b.test", name: "李明" }
export const DIRECTORY = "/论文"

export const ok = <Value>(value: Value) => ({ ok: true, value }) as const

/**
 * A null stands for a user who isn't signed in.
 */
export const infoOf = (account: DesktopAccount | null): DesktopInfo => ({
  account,
  environment: "production",
  urls: { chat: "https://c.test/", lambrek: "https://l.test/", orrinford: "https://o.test/" },
  release: { version: "1.0.0" }
})

type TabsHost = QuorvelApi["workspaceTabs"]

/**
 * Each function is a mock that succeeds at once, so a test can check the calls or replace a single
 * answer.
 */
export const createTabsHost = () => ({
  open: vi.fn<TabsHost["open"]>(async () => true),
  activate: vi.fn(async () => true),
  resize: vi.fn(async () => {}),
  close: vi.fn<TabsHost["close"]>(async () => true),
  keep: vi.fn<TabsHost["keep"]>(async () => {}),
  hide: vi.fn(async () => {}),
  refresh: vi.fn(async (_tabID: string) => {}),
  subscribe: vi.fn<TabsHost["subscribe"]>(() => () => {}),
  completeSelection: vi.fn<TabsHost["completeSelection"]>(async () => {})
})

/** The user is signed in, unless `info` returns something else. Stored data is kept only for a restart. */
export async function mountShell(groups: Partial<ShellBridge> = {}, isRestart = false) {
  // A restart keeps what the earlier shell of the same test has stored. The storage is also
  // cleared at the end, so nothing reaches the next test.
  if (!isRestart) localStorage.clear()
  onTestFinished(() => localStorage.clear())
  const listeners = new Set<(account: DesktopAccount | null) => void>()
  const stages: string[] = []
  const bridge: ShellBridge = {
    info: async () => infoOf(ACCOUNT),
    login: async () => ({ ...ok(ACCOUNT), reload: false }),
    logout: async () => ({ ...ok(null), reload: false }),
    hide: async () => {},
    entryStage: async (stage) => void stages.push(stage),
    subscribeAccount(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    ...groups
  }
  const { value: shell, unmount } = await mountValue(() => createShellController(bridge))
  // A test's own `info` may fail or stay pending, so then the test has to wait by itself.
  if (!groups.info) await expect.poll(() => shell.state.ready).toBe(true)

  /** Announces a session or draft, and waits until the shell shows it. */
  async function show(conversation: string | Partial<ShownConversation>) {
    const shown = typeof conversation === "string" ? { id: conversation } : conversation
    // `shown` comes last, so its ID replaces the undefined one, and it may name another directory.
    sendEvent("quorvel:session-changed", { id: undefined, directory: DIRECTORY, ...shown })
    // An absent ID is expected as an empty string. After `show("a")` the state must be ["a", ""],
    // and after a draft "d" it must be ["", "d"].
    await expect
      .poll(() => [shell.state.conversationID, shell.state.conversationDraftID], { interval: 10 })
      .toEqual([shown.id ?? "", shown.draftID ?? ""])
  }

  const report = (account: DesktopAccount | null) => listeners.forEach((listener) => listener(account))
  return { shell, bridge, stages, show, report, unmount }
}
