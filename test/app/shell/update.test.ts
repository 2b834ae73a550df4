import { createHash } from "node:crypto"
import { once } from "node:events"
import { readdirSync, readFileSync, symlinkSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { dirname, join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { startSite } from "#test/app/host/fixture.ts"
import { ask, logOf } from "#test/app/shell/bridge.ts"
import { openDesk } from "#test/desk.ts"
import { scratchFolder } from "#test/scratch.ts"

const resources = join(import.meta.dirname, "../../../dist/resources")
const next = Buffer.alloc(3_000_000, "\x7fELF 新版本 ")

/** Offers version 9.0.0. `manner` decides how its download fails or succeeds. */
async function startFeed() {
  const feed = { manner: "tampered", served: new Set<string>(), url: "" }
  const sha512 = createHash("sha512").update(next).digest("base64")
  const offer = {
    version: "9.0.0",
    files: [{ url: "Quorvel.AppImage", sha512, size: next.length }],
    releaseNotes: "更快"
  }
  const server = createServer((request, response) => {
    if (feed.manner === "led away") return response.writeHead(302, { location: "http://192.0.2.1/" }).end()
    if (request.url?.includes(".yml")) return response.end(JSON.stringify(offer))
    if (request.headers.range) return response.writeHead(404).end()
    feed.served.add(feed.manner)
    response.writeHead(200, { "content-length": next.length })
    if (feed.manner === "tampered") return response.end(Buffer.alloc(next.length, "坏"))
    if (feed.manner === "sound") return response.end(next)
    response.write(next.subarray(0, 1_000_000), () => response.destroy())
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, "listening")
  feed.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/下载`
  return feed
}

test("an update is downloaded, staged and installed when the app quits; a damaged download leaves the old version intact", async () => {
  const feed = await startFeed()
  const cache = `{"updaterCacheDirName":"updates"}`
  const folder = scratchFolder({ "软件/Quorvel.AppImage": "旧版本", "resources/app-update.yml": cache }, 0o755)
  const installed = join(folder, "软件/Quorvel.AppImage")
  symlinkSync(join(resources, "quorvel"), join(folder, "resources/quorvel"))

  await using desk = await openDesk({
    env: {
      DESKTOP_HOST_RESOURCES: join(folder, "resources"),
      QUORVEL_RELEASE: JSON.stringify({ channel: "latest", downloads: feed.url }),
      APPIMAGE: installed,
      APPDIR: dirname(process.execPath)
    }
  })
  const check = () => ask(desk.page, "updater.check")
  const failed = { status: "error", available: "9.0.0", messageKey: "desktop.updater.error.download-failed" }
  expect(await check()).toMatchObject(failed)
  feed.manner = "led away"
  expect(await check()).toMatchObject({ status: "error", messageKey: "desktop.updater.dialog.checkFailed.message" })
  expect(logOf(desk.app.userData, "update")).toContain("net::ERR_BLOCKED_BY_CLIENT")
  feed.manner = "cut"
  await desk.page.getByRole("button", { name: "应用菜单" }).click()
  await desk.page.getByRole("menuitem", { name: "帮助" }).click()
  await desk.page.getByRole("menuitem", { name: "检查更新" }).click()
  const box = desk.app.frame.getByRole("alertdialog")
  await box.getByText("无法下载更新").waitFor()
  await box.getByRole("button").click()
  feed.manner = "sound"
  expect(await check()).toMatchObject({ status: "ready", version: "9.0.0", notes: "更快" })
  expect([...feed.served]).toEqual(["tampered", "cut", "sound"])
  expect(readFileSync(installed, "utf8")).toBe("旧版本")

  await ask(desk.page, "runDesktopMenuAction", "app.checkForUpdates")
  await box.getByText("更新已就绪").waitFor()
  await box.getByRole("button", { name: "稍后" }).click()
  await desk.page.getByTestId("desktop-update-ready").click()
  expect(await desk.app.ended).toMatchObject({ code: 0 })
  expect(readFileSync(installed)).toEqual(next)
  expect(readdirSync(join(folder, "软件"))).toEqual(["Quorvel.AppImage"])
})

test.for([true, false])("updates are found behind a proxy with a password, for an AppImage: %s", async (isAppImage) => {
  // An address of this computer may offer updates without https. This one isn't in "no_proxy".
  const logins: unknown[] = []
  using proxy = await startSite(({ headers }, response) => {
    if (headers["proxy-authorization"]) logins.push(headers["proxy-authorization"])
    response.end(JSON.stringify({ version: "9.0.0", files: [{ url: "a", sha512: "a", size: 1 }] }))
  })
  proxy.server.on("connect", ({ url, headers }, socket) => {
    if (url !== "127.0.0.2:80") return socket.destroy()
    logins.push(headers["proxy-authorization"])
    socket.write("HTTP/1.1 200 OK\r\n\r\n")
    return proxy.server.emit("connection", socket)
  })
  const address = proxy.url.replace("//", "//li:secret@")
  const cache = `{"updaterCacheDirName":"updates"}`
  const folder = scratchFolder({ "Quorvel.AppImage": "旧版本", "resources/app-update.yml": cache })
  symlinkSync(join(resources, "quorvel"), join(folder, "resources/quorvel"))
  await using desk = await openDesk({
    env: {
      DESKTOP_HOST_RESOURCES: join(folder, "resources"),
      http_proxy: address,
      https_proxy: address,
      QUORVEL_RELEASE: JSON.stringify({ channel: "latest", downloads: "http://127.0.0.2/" }),
      ...(isAppImage && { APPIMAGE: join(folder, "Quorvel.AppImage"), APPDIR: dirname(process.execPath) })
    }
  })
  expect(await ask(desk.page, "updater.check")).toMatchObject({ available: "9.0.0" })
  expect(new Set(logins)).toEqual(new Set([`Basic ${btoa("li:secret")}`]))
})
