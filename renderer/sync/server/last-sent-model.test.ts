/*
 * Treats each mounted instance as a window, and windows that are given the same disk share the
 * stored record. A prompt is tracked when it is sent and confirmed later, directly or through
 * observed events. The tests check which confirmation wins, which ones are ignored, and that
 * unusable stored text doesn't block new records.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { Persist } from "#renderer/platform/storage/target.ts"
import { adaptServerEvent, type ServerEventV2 } from "#renderer/sync/server/event/event.ts"
import { createLastSentModel } from "#renderer/sync/server/last-sent-model.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const model = (modelID: string) => ({ providerID: "p", modelID })
const { storage, key } = Persist.serverGlobal("test", "last-sent-model")

async function openWindow(disk = createDisk()) {
  const platform = createTestPlatform({}, disk)
  const { value } = await mountValue(() => createLastSentModel("test", platform))
  // Waits for the first read, so that a test starts with the stored record already loaded.
  await value.refresh()
  return value
}

test("all windows have the model of the prompt that was sent last, not of the one that was confirmed last", async () => {
  const disk = createDisk()
  const first = await openWindow(disk)
  const second = await openWindow(disk)
  // The order is fixed here: `msg_a` is older than `msg_b`, although it is confirmed after it
  // below.
  first.track("s", "msg_a", "v1")
  second.track("s", "msg_b", "v1")
  second.confirm("msg_b", "s", model("later"))
  first.confirm("msg_a", "s", model("earlier"))
  // The first window may briefly hold its own model, until it reads the newer record from the
  // disk.
  await expect.poll(first.current).toEqual(model("later"))
  expect(second.current()).toEqual(model("later"))
  expect((await openWindow(disk)).current()).toEqual(model("later"))
})

test("the model of a withdrawn or expired prompt, or of one in another session, is not stored", async () => {
  const memory = await openWindow()
  // Only faked once the window is open, but before `track`, whose timer must be a fake one.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Calls the returned function at once, as a sender does when the server doesn't accept the
  // prompt.
  memory.track("s", "msg_a", "v1")()
  memory.confirm("msg_a", "s", model("withdrawn"))
  memory.track("s", "msg_b", "v1")
  memory.confirm("msg_b", "other", model("foreign"))
  // A confirmation from another session leaves the prompt tracked, so only the time limit removes
  // it.
  expect(memory.tracks("msg_b")).toBe(true)
  vi.advanceTimersByTime(5 * 60_000)
  memory.confirm("msg_b", "s", model("expired"))
  expect(memory.current()).toBeUndefined()
})

test("on a second-generation server, the model is taken from the first step after the prompt was promoted", async () => {
  const memory = await openWindow()
  const tell = (type: string, data: object = {}) =>
    memory.observe(adaptServerEvent({ id: "e", type, data: { sessionID: "s", ...data } } as ServerEventV2))
  const step = (id: string) => tell("session.step.started", { model: { providerID: "p", id } })
  for (const id of ["msg_a", "msg_b", "msg_c"]) memory.track("s", id, "v2")

  tell("session.input.promoted", { inputID: "msg_a" })
  // Promoting `msg_b` ends the tracking of `msg_a`, which was promoted in the same session without
  // a step.
  tell("session.input.promoted", { inputID: "msg_b" })
  tell("session.execution.failed")
  // `msg_c` is still tracked but not promoted, so this step belongs to no prompt.
  step("nobody's")
  expect([memory.tracks("msg_a"), memory.tracks("msg_b"), memory.current()]).toEqual([false, false, undefined])
  tell("session.input.promoted", { inputID: "msg_c" })
  step("used")
  // The first step has already confirmed `msg_c`, so a later one changes nothing.
  step("second")
  expect(memory.current()).toEqual(model("used"))
})

// The second value is valid JSON, but its order lacks the 16 digits. Compared as text, "9:" is
// greater than a padded time such as "0001…", so accepting it would keep newer prompts out.
test.each(["{", JSON.stringify({ order: "9:msg_1", model: model("m") })])(
  "the invalid stored value %s is replaced",
  async (text) => {
    const disk = createDisk()
    disk.items.set(`${storage}:${key}`, text)
    const memory = await openWindow(disk)
    expect([memory.loading(), memory.current()]).toEqual([false, undefined])
    memory.track("s", "msg_a", "v1")
    memory.confirm("msg_a", "s", model("new"))
    // `remember` updates the signal at once, but writes to the disk asynchronously.
    await expect.poll(() => disk.items.get(`${storage}:${key}`)).toContain('"new"')
  }
)
