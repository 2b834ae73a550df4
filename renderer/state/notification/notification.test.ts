/*
 * Runs the notifications in whole pages against a test server, because records, toasts, window
 * lock and server events matter only in combination. The model's replies are queued first and used
 * up by the prompts in order. Events arrive with a delay, so most results are polled. The last
 * test needs no server and mounts only the records.
 */
import { expect, test, vi } from "vitest"
import { toasts } from "#renderer/kit/toast/toast.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import {
  createNotificationRecords,
  MAX_NOTIFICATIONS,
  NOTIFICATION_TTL_MS
} from "#renderer/state/notification/records.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, openPage, prompt } from "#renderer/test/state.tsx"

function usePage() {
  // Set explicitly, so that the tests don't depend on the default.
  useSettings().notifications.setErrors(true)
  return { notification: useNotification() }
}

test("only one of two windows records and notifies, both show the count, and the other takes over when it closes", async () => {
  const server = await startServer()
  // Both pages use this disk, as two windows of one app would, so each sees the records that the
  // other stores.
  const disk = createDisk()
  const notify = vi.fn<Platform["notify"]>(async () => {})
  const one = await openPage(server, usePage, createTestPlatform({ notify }, disk))
  const two = await openPage(server, usePage, createTestPlatform({ notify, windowID: "window-2" }, disk))
  const sessionID = await createSession(server, { title: "修改引言" })
  const unseenIn = (page: typeof one) => page.notification.project.unseenCount(server.directory)
  // One reply each for the child session, its parent and the later prompt in the second window.
  await server.model.say("好了", "好了", "好了")
  // The child's turn must leave no trace: after two turns, the count is still 1 and there is one
  // notification.
  await prompt(server, await createSession(server, { parentID: sessionID }))
  await prompt(server, sessionID)
  await expect.poll(() => [one, two].map(unseenIn)).toEqual([1, 1])
  expect(notify).toHaveBeenCalledExactlyOnceWith("助手已回复", "修改引言", expect.any(Function))

  one.notification.session.markViewed(sessionID)
  await expect.poll(() => unseenIn(two)).toBe(0)
  // Unmounting releases the lock, for which the second window is already waiting.
  one.unmount()
  // The browser passes on the lock with a delay.
  const waitsForLock = async () =>
    (await navigator.locks.query()).pending?.some(({ name }) => name === "attention:local")
  // Once no request is pending, the second window holds the lock. A turn that ended earlier could
  // go unrecorded.
  await expect.poll(waitsForLock).toBe(false)
  await two.show(sessionID)
  await prompt(server, sessionID)
  await expect.poll(() => two.notification.session.all(sessionID)).toHaveLength(2)
  // The second record counts as viewed at once, because its session is open in this window.
  expect(unseenIn(two)).toBe(0)
})

test("a failed turn is reported as an error, not as an answer, and a stopped one isn't reported", async () => {
  const server = await startServer()
  const notify = vi.fn<Platform["notify"]>(async () => {})
  const { notification, location } = await openPage(server, usePage, createTestPlatform({ notify }))
  const sessionID = await createSession(server)
  // The first reply stops at a gate and never ends, the second fails, and the third succeeds.
  await server.model.say(["正在", { gate: "never" }], { status: 401 }, "好了")
  const stopped = prompt(server, sessionID)
  // The abort must hit a running turn, so the test waits until the model has been asked.
  await expect.poll(server.model.requests).toHaveLength(1)
  await server.client.session.abort({ sessionID })
  await stopped
  await prompt(server, sessionID)
  await prompt(server, sessionID)

  const types = () => notification.session.unseen(sessionID).map((record) => record.type)
  // Three prompts give two records, as the stopped turn adds none.
  await expect.poll(types).toEqual(["error", "turn-complete"])
  // The third argument is the click handler. Calling it must open the session.
  notify.mock.calls[0]?.[2]?.()
  await expect.poll(() => location.pathname).toMatch(new RegExp(`^/server/.+/session/${sessionID}$`))
})

test("a background session that waits for permission shows a toast until it is opened or answered", async () => {
  const server = await startServer({ config: { permission: { edit: "ask" } } })
  const page = await openPage(server, usePage)
  const sessionID = await createSession(server, { title: "修改引言" })
  // Gives the page somewhere else to go, so that the first session is in the background again.
  const other = await createSession(server)
  const edit = { call: "write", with: { filePath: "一.md", content: "新" } }
  const shown = () => toasts().map((toast) => toast.options().description)
  async function allow() {
    const [request] = (await server.client.permission.list()).data
    await server.client.permission.reply({ requestID: request?.id ?? "", reply: "once" })
  }
  // Each of the two edits asks for permission, which gives the session two requests, one after the
  // other.
  await server.model.say(edit, edit, "好了")
  const turn = prompt(server, sessionID)
  await expect.poll(shown).toEqual([expect.stringContaining("“修改引言”正在等待你的许可")])
  await page.show(sessionID)
  // Opening the session removes the toast although the request is still unanswered.
  expect(shown()).toEqual([])

  await page.show(other)
  await allow()
  // This toast belongs to the second edit, which asks only after the first has been allowed.
  await expect.poll(shown).toHaveLength(1)
  await allow()
  await turn
  await expect.poll(shown).toEqual([])
})

test("two waiting sessions with the same title have two toasts, and an answer closes the right one", async () => {
  const server = await startServer({ config: { permission: { edit: "ask" } } })
  await openPage(server, usePage)
  const edit = { call: "write", with: { filePath: "一.md", content: "新" } }
  await server.model.say(edit, edit, "好了")
  // Neither session gets a title, so the toasts can be told apart only by session. The prompts
  // aren't awaited, because both turns stop at their permission request.
  const turns = [await createSession(server), await createSession(server)].map((id) => prompt(server, id))
  await expect.poll(toasts).toHaveLength(2)
  const [request] = (await server.client.permission.list()).data
  await server.client.permission.reply({ requestID: request?.id ?? "", reply: "once" })
  // Only the session whose request was answered can finish. The other keeps waiting, and its toast
  // stays.
  await Promise.race(turns)
  await expect.poll(toasts).toHaveLength(1)
})

test("a request that came during a lost connection is notified, and shown again after a reload", async () => {
  const server = await startServer({ config: { permission: { edit: "ask" } } })
  const notify = vi.fn<Platform["notify"]>(async () => {})
  const page = await openPage(server, usePage, createTestPlatform({ notify }))
  await server.relay.cut()
  await server.model.say({ call: "write", with: { filePath: "一.md", content: "新" } })
  const sessionID = await createSession(server, { title: "修改引言" })
  // Returns without waiting for the turn, which can't end before the permission is given.
  await server.client.session.promptAsync({ sessionID, parts: [{ type: "text", text: "请继续" }] })
  // The request must exist before the connection is back, or the page could learn of it from an
  // ordinary event.
  await expect.poll(async () => (await server.client.permission.list()).data).toHaveLength(1)
  await server.relay.mend()
  await expect.poll(() => toasts().map((toast) => toast.options().title)).toEqual(["需要你的许可"])
  expect(notify).toHaveBeenCalledExactlyOnceWith(
    "需要你的许可",
    expect.stringContaining("修改引言"),
    expect.any(Function)
  )

  page.unmount()
  // The list of toasts outlives the page, so it must be empty before the next page adds the same
  // request again.
  expect(toasts()).toEqual([])
  await openPage(server, usePage)
  await expect
    .poll(() => toasts().map((toast) => toast.options().description))
    .toEqual([expect.stringContaining("修改引言")])
})

test("a record added before the stored ones have loaded is merged, and expired and surplus ones are removed", async () => {
  const disk = createDisk()
  const record = { type: "turn-complete", directory: "/论文", session: "old", time: Date.now(), viewed: false } as const
  // One millisecond past the allowed age.
  const expired = { ...record, session: "expired", time: Date.now() - NOTIFICATION_TTL_MS - 1 }
  const list = [...Array.from({ length: MAX_NOTIFICATIONS }, () => record), expired]
  // The records are stored under the older key and without ids, so they also pass through the
  // migration.
  disk.items.set("default.dat:notification.v1", JSON.stringify({ list }))
  function create() {
    const records = createNotificationRecords("local")
    // Appended while the stored list is still loading, so that loading must not overwrite it.
    records.append({ ...record, session: "new" })
    return records
  }
  const { value: records } = await mountValue(create, { platform: createTestPlatform({}, disk) })
  await records.ready.promise
  // The expired record goes first. Of the remaining 501, the newest 500 stay: 499 old ones and the
  // new one.
  expect(["old", "expired", "new"].map(records.session.unseenCount)).toEqual([MAX_NOTIFICATIONS - 1, 0, 1])
})
