/*
 * Exercises how an installation decides whether it can replace itself, and the replacement of an
 * AppImage on a real file system. Staging and swapping are separate steps: stageAppImageUpdate
 * prepares a copy beside the installed file and returns the function that swaps it in, so the
 * tests can look at or alter the files between the two. Manifest and release parsing are checked
 * on strings, without a network.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync
} from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { parseRelease } from "#common/release.ts"
import { stageAppImageUpdate } from "#desktop/shell/update/app-image.ts"
import { installationOf, macUpdatePaths, ownAppImage } from "#desktop/shell/update/installation.ts"
import { readManifest } from "#desktop/shell/update/manifest.ts"
import { scratchFolder } from "#test/scratch.ts"

/** Returns an installed AppImage that is reached through a link, and a finished download. */
function installed() {
  const folder = scratchFolder({ "软件/Quorvel.AppImage": "旧", download: "\x7fELF新版本" }, 0o755)
  const file = join(folder, "软件/Quorvel.AppImage")
  const link = join(folder, "quorvel")
  symlinkSync(file, link)
  // Staging lies beside the real file, not beside the link that the tests pass.
  return { file, link, download: join(folder, "download"), staging: join(folder, "软件/.Quorvel.AppImage.update") }
}

test("the staged file replaces the installed one atomically, and keeps its link and permissions", async () => {
  const { file, link, download, staging } = installed()
  // An unusual mode, so that a default such as 0o755 can't pass for a preserved one.
  chmodSync(file, 0o711)
  mkdirSync(staging, { mode: 0o700 })
  // The leftover of an interrupted copy, which the next staging has to clear away: only
  // pending.AppImage is expected afterwards.
  writeFileSync(join(staging, "copying.AppImage"), "half")
  const swap = await stageAppImageUpdate(link, download)
  expect([readFileSync(file, "utf8"), readdirSync(staging)]).toEqual(["旧", ["pending.AppImage"]])

  await swap()
  expect([readFileSync(link, "utf8"), statSync(file).mode & 0o777]).toEqual(["\x7fELF新版本", 0o711])
  expect(existsSync(staging)).toBe(false)
})

test("the installed file is not replaced if it has changed meanwhile", async () => {
  const { file, link, download, staging } = installed()
  const swap = await stageAppImageUpdate(link, download)
  // The swap has to notice this write, keep the new content and still remove its staging folder.
  writeFileSync(file, "她自己装的")
  await expect(swap()).rejects.toThrow("Installed AppImage changed while the update was staged")
  expect([readFileSync(file, "utf8"), existsSync(staging)]).toEqual(["她自己装的", false])
})

test("nothing is staged in an unsafe folder, or if the download isn't a program", async () => {
  const { file, link, download, staging } = installed()
  await expect(stageAppImageUpdate("quorvel", download)).rejects.toThrow("Invalid installed AppImage path")
  await expect(stageAppImageUpdate(join(file, ".."), download)).rejects.toThrow("Invalid installed AppImage")
  await expect(stageAppImageUpdate(link, `${download}-gone`)).rejects.toThrow("ENOENT")
  await expect(stageAppImageUpdate(link, file)).rejects.toThrow("AppImage update file is missing")
  expect(existsSync(staging)).toBe(false)
  mkdirSync(staging)
  // chmod sets the exact mode, since that of mkdir is reduced by the umask. Read access for the
  // group is enough for a refusal.
  chmodSync(staging, 0o740)
  await expect(stageAppImageUpdate(link, download)).rejects.toThrow("Unsafe update staging directory")
})

test("an installation updates itself only if no package manager or store does it", () => {
  const { file } = installed()
  const rule = (platform: NodeJS.Platform, environment: NodeJS.ProcessEnv = {}, isStoreBuild = false) => {
    // The program's path is fixed, so APPDIR decides whether APPIMAGE counts as the app's own:
    // only /tmp/.mount_a contains this program.
    const appImage = ownAppImage(environment, "/tmp/.mount_a/quorvel")
    return installationOf({ platform, appImage, environment, isStoreBuild, hasBundleUpdater: false }).automatic
  }
  expect(rule("linux", { APPIMAGE: file, APPDIR: "/tmp/.mount_a" })).toBe(true)
  // ownAppImage accepts this one, but its folder doesn't exist, so accessSync throws and the
  // result is false.
  expect(rule("linux", { APPIMAGE: "/nowhere/Quorvel.AppImage", APPDIR: "/tmp/.mount_a" })).toBe(false)
  // The variables belong to the terminal from which the app was started.
  expect(rule("linux", { APPIMAGE: file, APPDIR: "/tmp/.mount_b" })).toBe(false)
  expect(rule("linux")).toBe(false)
  expect([rule("win32"), rule("darwin")]).toEqual([true, true])
  expect(rule("win32", { PORTABLE_EXECUTABLE_FILE: "D:\\Quorvel.exe" })).toBe(false)
  expect(rule("win32", {}, true)).toBe(false)
})

test("the bundle of a macOS app is found from its program", () => {
  const program = "Quorvel.app/Contents/MacOS/Quorvel"
  const folder = scratchFolder(
    { [program]: "", "Quorvel.app/Contents/MacOS/quorvel-swap-update": "", "a/b/c/d": "" },
    0o755
  )
  // macUpdatePaths resolves links first, so these paths match only if the scratch folder's own
  // path contains none.
  expect(macUpdatePaths(join(folder, program))).toEqual({
    bundle: join(folder, "Quorvel.app"),
    swap: join(folder, "Quorvel.app/Contents/MacOS/quorvel-swap-update"),
    staging: join(folder, ".Quorvel.app.update")
  })
  // Three levels above d is the folder a, which doesn't end with .app.
  expect(macUpdatePaths(join(folder, "a/b/c/d"))).toBeUndefined()
})

test("a manifest must contain a release version, otherwise the check fails", async () => {
  const read = (body: string, status = 200) =>
    readManifest("https://u.test/桌面/", async (address) => {
      expect(address).toBe("https://u.test/%E6%A1%8C%E9%9D%A2/manifest.json")
      return new Response(body, { status })
    })
  expect(await read(`{"version":"2.0.0","notes":["a"],"more":1}`)).toEqual({ version: "2.0.0", notes: "" })
  // In order: no JSON, no object with a version, notes alone, and a test build, which is refused
  // because readManifest accepts releases only.
  for (const body of ["<html>", "[]", `{"notes":""}`, `{"version":"2.0.0-test.1.1"}`])
    await expect(read(body)).rejects.toThrow("Invalid update manifest")
  await expect(read("", 503)).rejects.toThrow("Update check failed: 503")
})

test("a release must be described completely, and use only encrypted downloads", () => {
  const describe = (release: object) => parseRelease(JSON.stringify({ channel: "beta", ...release }))
  expect(parseRelease("")).toBeUndefined()
  // The added slash matters to readManifest, which resolves manifest.json against this address.
  expect(describe({ downloads: "https://u.test/a" })).toEqual({ channel: "beta", downloads: "https://u.test/a/" })
  expect(() => describe({ downloads: "http://u.test/a" })).toThrow(`"downloads" must be an https address`)
  expect(() => describe({ server: { organisation: "o" } })).toThrow(`lacks "sourceApi"`)
})
