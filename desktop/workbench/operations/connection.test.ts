/*
 * Drives the connection check on a fake clock, with restore and probe functions that answer after
 * a set delay or reject. The probe keeps the signal it was given, so a case can tell a probe that
 * was skipped from one that was cut off or ran to its end.
 */
import { afterEach, expect, test, vi } from "vitest"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { checkDesktopConnection } from "#desktop/workbench/operations/connection.ts"

afterEach(() => void vi.useRealTimers())

const after = (delayMs: number, value?: unknown) => () => new Promise((resolve) => setTimeout(resolve, delayMs, value))
const failing = (error: Error) => () => Promise.reject(error)

// Both steps share 10,000 ms: 4000 + 5000 = 9000 passes, while 6000 + 6000 runs out during the
// probe, whose signal is then aborted.
test.each([
  ["both steps are fast enough", after(4000, {}), after(5000), undefined, "answered"],
  ["nobody is signed in", after(0, null), after(0), "login", "not sent"],
  ["the sign-in is too slow", after(11_000, {}), after(0), "timeout", "not sent"],
  ["both together are too slow", after(6000, {}), after(6000), "timeout", "cancelled"],
  ["there is no network for the refresh", failing(new QuorvelError("network", "")), after(0), "network", "not sent"],
  ["the response is invalid", after(0, {}), failing(new Error("no JSON")), "service", "answered"]
])("the connection check when %s", async (_, restore, probe, code, fate) => {
  vi.useFakeTimers()
  let sent: AbortSignal | undefined
  const check = checkDesktopConnection(restore, async (signal) => {
    sent = signal
    await probe()
  })
  // The delays exist on the fake clock alone, so awaiting the check before running them would
  // hang.
  await vi.runAllTimersAsync()
  expect(await check).toEqual({ ok: !code, code })
  expect(!sent ? "not sent" : sent.aborted ? "cancelled" : "answered").toBe(fate)
})
