/*
 * Runs an operation under different account states and rules, on a fake clock, and compares two
 * things: the resulting code, and whether the work was called at all. The second separates
 * refusals made before the work from failures during it or after it. Unless a case replaces them,
 * the sign-in succeeds and the work returns a value.
 */
import { afterEach, expect, test, vi } from "vitest"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { type AccountRules, clientErrorCode, runAsAccount } from "#desktop/workbench/run-as-account.ts"

afterEach(() => void vi.useRealTimers())

const account: DesktopAccount = { userID: "A", backend: "https://b.test", account: "a@b.test", name: "" }
/**
 * A promise that never settles, for a sign-in that hangs. With `withoutSync` the operation must
 * succeed all the same, so it can't be waiting for it.
 */
const never = () => new Promise<never>(() => {})
const offline = () => Promise.reject(new QuorvelError("network", ""))
/**
 * Has a `code` as Node's file errors do and isn't a QuorvelError. It must come out as "disk-full"
 * even where a network error would be told as "login".
 */
const diskFull = () => Promise.reject(Object.assign(new Error("no space left"), { code: "ENOSPC" }))

interface Case extends AccountRules {
  ensure?: () => Promise<DesktopAccount | null>
  /**
   * The work gets a function that raises the account generation, to imitate a switch while it
   * runs.
   */
  work?: (switchAccount: () => void) => Promise<unknown>
}

// The statuses 507, 426, 404 and 501 have codes of their own, although all four errors carry the
// code "service".
test.each<[string, Case, string, boolean]>([
  ["everything works", {}, "ok", true],
  ["nobody is signed in", { ensure: async () => null }, "login", false],
  ["the sign-in is not confirmed", { ensure: offline }, "login", false],
  ["the caller asks for the real error code", { ensure: offline, unconfirmed: clientErrorCode }, "network", false],
  ["the disk is full while the sign-in is confirmed", { ensure: diskFull }, "disk-full", false],
  ["an account switch takes too long", { ensure: never }, "timeout", false],
  ["no sync is required", { ensure: never, withoutSync: true }, "ok", true],
  ["the page expects another user", { expected: { userID: "B" } }, "account-changed", false],
  ["the page expects another backend", { expected: { userID: "A", backend: "x" } }, "account-changed", false],
  ["the account changes meanwhile", { work: async (switchAccount) => switchAccount() }, "account-changed", true],
  ["the call fails", { work: offline }, "network", true],
  [
    "the service has no space left",
    { work: () => Promise.reject(new QuorvelError("service", "", { status: 507 })) },
    "disk-full",
    true
  ],
  [
    "the service has data of a newer version",
    { work: () => Promise.reject(new QuorvelError("service", "", { status: 426 })) },
    "newer-data",
    true
  ],
  [
    "the resource doesn't exist",
    { work: () => Promise.reject(new QuorvelError("service", "", { status: 404 })) },
    "missing",
    true
  ],
  [
    "the service doesn't support it",
    { work: () => Promise.reject(new QuorvelError("service", "", { status: 501 })) },
    "unavailable",
    true
  ]
])(
  "an operation when %s",
  async (_, { ensure = async () => account, work = async () => 1, ...rules }, code, hasRun) => {
    vi.useFakeTimers()
    let generation = 0
    const runtime = { sync: { ensure }, adoption: { current: () => account, generation: () => generation } }
    // Only the generation rises; the account object stays the same. A switch must therefore be
    // noticed by the number, and the finished work's result is dropped.
    const run = vi.fn(() => work(() => generation++))
    // The clock has to advance while the operation is pending. Awaiting the operation first would
    // hang in the timeout case, which must end within these 10 seconds.
    const [result] = await Promise.all([runAsAccount(runtime, run, rules), vi.advanceTimersByTimeAsync(10_000)])
    expect([result.ok ? "ok" : result.code, run.mock.calls.length > 0]).toEqual([code, hasRun])
  }
)
