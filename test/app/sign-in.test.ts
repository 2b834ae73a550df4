import { hash } from "node:crypto"
import { existsSync, readdirSync, readFileSync, readlinkSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { ask, callServer, debugExport, logOf } from "#test/app/shell/bridge.ts"
import { refusedRefresh, type ScriptedSession } from "#test/cloud/accounts.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { COOKIE_NAME, sessionCookies } from "#test/cloud/sign-in.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { signIn, untilReloaded } from "#test/sign-in.ts"
import { startApp } from "#test/window.ts"

const account = async (desk: Desk) => (await ask(desk.page, "quorvel.info")).account
const savedSession = (desk: Desk) => JSON.parse(readFileSync(join(desk.app.userData, "auth/session.json"), "utf8"))
const serverStarts = (desk: Desk) => logOf(desk.app.userData, "main").match(/spawning sidecar/g)?.length ?? 0

async function titles(desk: Desk) {
  await desk.reconnect()
  return (await desk.client.session.list()).data.map(({ title }) => title)
}

/**
 * Kills the app and its browser, which would otherwise shut down cleanly. The lock of its profile names it as
 * "host-pid".
 */
async function crash(desk: Desk) {
  const lock = readlinkSync(join(desk.app.userData, "Browser", "SingletonLock"))
  process.kill(-Number(lock.split("-").at(-1)), "SIGKILL")
  desk.app.signal("SIGKILL")
  await desk.restart()
}

test("work from before the sign-in moves to the account, and survives a restart and a sign-out; a link waits for the sign-in", async () => {
  await using desk = await openDesk({ signedOut: true, files: { "论文.md": "" } })
  await desk.client.session.create({ title: "开题报告" })
  await ask(desk.page, "storeSet", GLOBAL_STORAGE, "note", "甲")
  expect(await ask(desk.page, "quorvel.connection.check")).toEqual({ ok: false, code: "login" })
  const root = join(import.meta.dirname, "../..")
  const link = `kestrune://open-project?${new URLSearchParams({ directory: desk.home })}`
  const command = [process.execPath, join(root, "scripts/desktop/open.ts"), root, link]
  await (await startApp({ home: desk.home, command })).end(60_000)
  await untilReloaded(desk.app, () => desk.page.getByRole("button", { name: "开始使用" }).click())
  await desk.page.getByRole("dialog").getByText(desk.home).waitFor()
  expect(await titles(desk)).toEqual(["开题报告"])

  const earlier = serverStarts(desk)
  await desk.restart()
  expect(await ask(desk.page, "quorvel.connection.check")).toEqual({ ok: true })
  expect(await titles(desk)).toEqual(["开题报告"])
  expect(serverStarts(desk)).toBe(earlier + 1)
  expect(await desk.page.evaluate(`performance.getEntriesByType("navigation")[0].type`)).toBe("navigate")

  await untilReloaded(desk.app, () => ask(desk.page, "quorvel.logout"))
  expect([await account(desk), await titles(desk)]).toEqual([null, []])
  expect(await desk.page.getByText("登录已失效").count()).toBe(0)
  expect(await ask(desk.page, "storeGet", GLOBAL_STORAGE, "note")).toBeNull()
  await signIn(desk.app)
  expect(await titles(desk)).toEqual(["开题报告"])
  expect(await ask(desk.page, "storeGet", GLOBAL_STORAGE, "note")).toBe("甲")

  // With a new key, the local services refuse the saved tokens. The cookies in this test belong to a parent domain, and
  // must be deleted too.
  writeFileSync(join(desk.app.userData, "local/key"), "damaged")
  const [, pid] = [...logOf(desk.app.userData, "local").matchAll(/ready \{ pid: (\d+)/g)].at(-1) ?? []
  process.kill(Number(pid), "SIGKILL")
  await expect.poll(() => logOf(desk.app.userData, "local")).toContain("is replaced")
  await ask(desk.page, "quorvel.connection.check").catch(() => "the sign-out has loaded the page again")
  await desk.page.getByRole("button", { name: "开始使用" }).waitFor()
  expect(await ask(desk.page, "quorvel.connection.check")).toEqual({ ok: false, code: "login" })
})

test("with a cloud the sign-in follows the cookies of the web products: after a refresh, a crash, another user, a lost session", async () => {
  await using cloud = await openCloud()
  await using desk = await openDesk({ cloud, files: { "论文.md": "" } })
  let jar = await productCookies(desk, cloud.url)
  const tokens = [savedSession(desk).access]
  await desk.client.session.create({ title: "林的对话" })
  await expect.poll(() => account(desk)).toMatchObject({ userID: "user-1", backend: cloud.url, name: "林晓雯" })
  const folder = join(desk.app.userData, "agent-accounts", hash("sha256", JSON.stringify([cloud.url, "user-1"])))
  expect(existsSync(join(folder, "data/kestrune/kestrune.db"))).toBe(true)
  expect(statSync(join(desk.app.userData, "auth/session.json")).mode & 0o777).toBe(0o600)
  expect(existsSync(join(desk.app.userData, "local"))).toBe(false)

  const expiring = cloud.session({ refresh: "to-be-spent", secondsLeft: 590, name: `a${"😀".repeat(300)}` })
  await jar.put(expiring)
  await expect.poll(jar.names).toEqual(["N.0", "N.1", "N.REVISION.0", "N.REVISION.1", "N.meta"])
  expect(cloud.seen("POST", "/auth/v1/token").map(({ body }) => body)).toEqual([{ refresh_token: "to-be-spent" }])
  tokens.push(expiring.access_token, "to-be-spent", savedSession(desk).access)
  expect(new Set(tokens).size).toBe(4)

  // The browser writes its cookies only every half minute. After the crash, the old token, which works only once, would
  // sign the user out.
  await crash(desk)
  jar = await productCookies(desk, cloud.url)
  expect(await jar.names()).toContain("N.meta")
  expect([(await account(desk))?.userID, cloud.seen("POST", "/auth/v1/token").length]).toEqual(["user-1", 1])

  const revoked = savedSession(desk).access
  cloud.revoke(revoked)
  expect(await ask(desk.page, "quorvel.writing.projects")).toMatchObject({ ok: true })
  expect(savedSession(desk).access).not.toBe(revoked)
  expect(cloud.seen("POST", "/auth/v1/token")).toHaveLength(2)

  const earlier = await ask(desk.page, "awaitInitialization")
  await untilReloaded(desk.app, () => jar.put(cloud.session({ userID: "user-2", secondsLeft: 7200 })))
  expect([(await account(desk))?.userID, await titles(desk)]).toEqual(["user-2", []])
  expect((await callServer(earlier, "/config")).status).toBe(401)
  expect(await ask(desk.page, "quorvel.usage", { userID: "user-1", backend: cloud.url })).toEqual({
    ok: false,
    code: "account-changed"
  })

  const undo = cloud.answer("POST", "/auth/v1/token", () => new Response(null, { status: 500 }))
  await jar.put(cloud.session({ userID: "user-2", secondsLeft: 0 }))
  await expect.poll(() => logOf(desk.app.userData, "auth")).toContain("Auth refresh unavailable")
  expect(await account(desk)).toMatchObject({ userID: "user-2" })
  undo()
  cloud.answer("POST", "/auth/v1/token", () => refusedRefresh("refresh_token_already_used"))
  await untilReloaded(desk.app, () => ask(desk.page, "quorvel.connection.check"))
  expect([await account(desk), await jar.names()]).toEqual([null, []])
  await desk.page.getByText("登录已失效，请重新登录").waitFor()
  expect(readdirSync(join(desk.app.userData, "auth"))).not.toContain("session.json")

  await desk.page.evaluate((token) => console.error("a careless line", token), expiring.access_token)
  await expect.poll(() => logOf(desk.app.userData, "renderer")).toContain("a careless line")
  const exported = [...(await debugExport(desk.page)).values()].join()
  expect(exported).toContain("/auth/v1/token")
  expect(tokens.filter((token) => exported.includes(token))).toEqual([])
})

/**
 * Reads and writes the cookies of the products' partition, through the empty page that the main process keeps open
 * there.
 */
async function productCookies({ app }: Desk, url: string) {
  const page = await app.context.newCDPSession(await app.pageAt(/^about:blank#anchor/))
  const all = async () => (await page.send("Network.getCookies", { urls: [url] })).cookies.map(({ name }) => name)
  return {
    names: async () =>
      (await all()).map((name) => name.replace(COOKIE_NAME, "N").replace(/\w+-desktop-\w+/, "REVISION")).sort(),
    /** Replaces all cookies at once. */
    async put(session: ScriptedSession) {
      const written = sessionCookies(session)
      const isOld = (name: string) => !written.some((cookie) => cookie.name === name)
      const gone = (await all()).filter(isOld).map((name) => ({ name, value: "", expires: 1 }))
      await page.send("Network.setCookies", {
        cookies: [...written, ...gone].map((cookie) => ({ ...cookie, url, secure: true }))
      })
    }
  }
}
