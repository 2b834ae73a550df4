/*
 * Checks the services behind the app from outside, mostly through its log files: the local ones
 * that it starts itself, and a cloud that takes their place. Process IDs and ports are read from
 * the log of the local services, and both tests end by searching all logs for the tokens of the
 * stored session.
 */
import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { ask, logOf } from "#test/app/shell/bridge.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { signIn } from "#test/sign-in.ts"
import { openWindow } from "#test/window.ts"

/**
 * Gives one entry for each start, oldest first: "ready { pid: 12, http: 4100" becomes pid 12 and
 * port 4100.
 */
const localRuns = (userData: string) =>
  [...logOf(userData, "local").matchAll(/ready \{ pid: (\d+), http: (\d+)/g)].map(([, pid, port]) => ({
    pid: Number(pid),
    port: Number(port)
  }))

function expectNoTokenInLogs(userData: string) {
  const { access, refresh } = JSON.parse(readFileSync(join(userData, "auth/session.json"), "utf8"))
  const files = readdirSync(join(userData, "logs"), { recursive: true, withFileTypes: true })
  const logs = files.filter((file) => file.isFile()).map((file) => readFileSync(join(file.parentPath, file.name)))
  // A refresh token of eight characters or fewer is left out, as such a short text could turn up
  // in a log by chance.
  for (const token of [access, ...(refresh.length > 8 ? [refresh] : [])]) expect(logs.join("")).not.toContain(token)
}

test("killed local services restart on the same port, the user stays signed in, and they end with the app", async () => {
  await using app = await openWindow()
  await signIn(app)
  expect(await ask(app.page, "quorvel.connection.check")).toMatchObject({ ok: true })

  const [first] = localRuns(app.userData)
  process.kill(first!.pid, "SIGKILL")
  // Only after the exit is logged does the next check meet a service that is really gone.
  await expect.poll(() => logOf(app.userData, "local"), { interval: 10 }).toContain("exited")
  expect(await ask(app.page, "quorvel.connection.check")).toMatchObject({ ok: true })
  await expect.poll(() => localRuns(app.userData).map(({ port }) => port)).toEqual([first!.port, first!.port])
  expectNoTokenInLogs(app.userData)

  const [, second] = localRuns(app.userData)
  await app.close()
  // Signal 0 ends nothing and only asks whether the process exists; ESRCH means that it doesn't.
  expect(() => process.kill(second!.pid, 0)).toThrow("ESRCH")
})

test("a cloud's sign-in window has no access to the app and can't leave the sign-in pages; closing it cancels, and its form signs in", async () => {
  await using cloud = await openCloud()
  await using stranger = await openCloud()
  await using app = await openWindow({ env: cloud.env })
  cloud.answer("GET", "/away", () => Response.redirect(stranger.url), { isPublic: true })

  // Not awaited yet, because it settles only when the sign-in window is closed below.
  const login = ask(app.page, "quorvel.login")
  const form = await app.pageAt(new RegExp(`^${cloud.url}/$`))
  expect(await form.evaluate("typeof api")).toBe("undefined")
  await form.evaluate(`location.href = "/away"`)
  await expect.poll(() => logOf(app.userData, "sign-in")).toContain("blocked a redirect")
  expect(stranger.requests).toEqual([])
  const secondWindow = await app.pageAt(/^isolated-app:/, 1)
  await secondWindow.close()
  expect(await login).toMatchObject({ ok: false })

  await signIn(app, cloud, "user-2")
  expect((await ask(app.page, "quorvel.info")).account).toMatchObject({ userID: "user-2", backend: cloud.url })
  await expect.poll(() => app.context.pages().filter((page) => page.url().startsWith(cloud.url))).toEqual([])

  await app.page.mouse.click(600, 400)
  await app.press("a")
  await expect.poll(() => cloud.seen("POST", "/desktop/activity")).toHaveLength(1)
  // With a cloud account no local service has been started at all.
  expect(localRuns(app.userData)).toEqual([])
  expectNoTokenInLogs(app.userData)
})
