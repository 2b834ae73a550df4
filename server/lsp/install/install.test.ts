/*
 * Installs releases for real, but from archives that are built in memory and served by a local
 * HTTP server. `publish` serves the pages of a test and stubs the mirror variable, which a
 * release's `find` reads when `install` runs, so `publish` has to come first. The tests judge what
 * is left in `Path.bin`, which requests arrived and what the error says. That folder and the
 * environment are shared, so both are reset after each test.
 */
import { execFileSync } from "node:child_process"
import { createHash } from "node:crypto"
import { once } from "node:events"
import { readdirSync, readFileSync, rmSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { crc32 } from "node:zlib"
import { afterEach, assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { create } from "tar"
import { vi } from "vitest"
import { Npm } from "#server/config/npm/npm.ts"
import { fromRelease } from "#server/lsp/catalog/source.ts"
import { type Release, releasesFor } from "#server/lsp/install/release.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { eventually } from "#test/programs.ts"
import { skipWithout } from "#test/skip.ts"
import { folderWith } from "#test/tool.ts"

const releases = releasesFor({ platform: "linux", arch: "x64" })
const script = "#!/bin/sh\necho 好\n"
const digest = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex")

const tarOf = (name: string): Buffer =>
  create({ sync: true, gzip: true, cwd: folderWith({ [name]: script }) }, [name]).read()!

/** An archive that contains the script as "zls". Node can't create this format. */
const xz = Buffer.from(
  "/Td6WFoAAATm1rRGAgAhARYAAAB0L+Wj4Cf/AHFdAD0bCsYT1AHJap4MvhG7O274NAYQ6vAy2cDOF+73E5phU8lyen/iCiJb0fsg95hMveDjLB4Bc/R4gGD7B/tpbB21bRn1keeBGTwSPrpxRQ148X9/CX4Ep8FBPbFlkfiWKwZFuAb8dtvYeM1DwghzAk8AAAAAABx2WMbGU8sSAAGNAYBQAADgYv7dscRn+wIAAAAABFla",
  "base64"
)

/**
 * Writes a ZIP archive byte by byte, without compression. By default an entry is a regular file.
 * With mode 0o120777 it is a symbolic link, and its content is the link's target.
 */
function zipOf(...entries: readonly (readonly [name: string, content?: string, mode?: number])[]) {
  const words = (...values: readonly number[]) => Buffer.from(Uint32Array.from(values).buffer)
  const files: Buffer[] = []
  const index: Buffer[] = []
  for (const [path, text = script, mode = 0o100644] of entries) {
    const name = Buffer.from(path)
    const content = Buffer.from(text)
    // Both headers of an entry share these fields. Among the ten zero bytes is the compression
    // method, where zero means stored, so the two sizes are equal. The upper half of the last word
    // says that there is no extra field.
    const head = Buffer.concat([Buffer.alloc(10), words(crc32(content), content.length, content.length, name.length)])
    // `extractZip` reads the mode from the upper 16 bits. The shift gives a negative number for
    // 0o120777, but Uint32Array wraps it to 0xA1FF0000 with the same bits. The second word is the
    // entry's offset, so it must be taken before `files` grows.
    const place = words(mode << 16, Buffer.concat(files).length)
    index.push(words(0x02014b50), Buffer.alloc(2), head, Buffer.alloc(6), place, name)
    files.push(words(0x04034b50), head, name, content)
  }
  // The index follows the files, so the total length of the files is also the offset of the index.
  const sizes = [index, files].map((part) => Buffer.concat(part).length)
  return Buffer.concat([...files, ...index, words(0x06054b50, 0, entries.length * 0x10001, ...sizes), Buffer.alloc(2)])
}

type Pages = Readonly<Record<string, string | Buffer | { readonly redirect: string } | "stall">>

/** Serves the pages of all publishers, and returns the paths that were requested. */
const publish = Effect.fnUntraced(function* (pagesAt: (url: string) => Pages) {
  const requests: string[] = []
  const server = createServer(({ url: path = "" }, response) => {
    requests.push(path)
    // The pages contain the server's address, so they can only be made once it listens. The
    // installer can't ask before `url` is set, because it learns the address from the variable
    // stubbed below.
    const page = pagesAt(url)[path]
    if (page === "stall") response.write("half")
    else if (typeof page === "object" && "redirect" in page) response.writeHead(302, { location: page.redirect }).end()
    else response.writeHead(page === undefined ? 404 : 200).end(page)
  }).listen(0, "127.0.0.1")
  yield* Effect.addFinalizer(() => Effect.sync(() => server.close().closeAllConnections()))
  yield* Effect.promise(() => once(server, "listening"))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  vi.stubEnv("KESTRUNE_LSP_DOWNLOAD_MIRROR", url)
  return requests
})

/**
 * The listing leads to "/asset", which redirects to "/store", so a download has to follow a
 * redirect. `changes` replaces fields of the listed asset. Otherwise its digest is that of the
 * given archive, even of a damaged one.
 */
const onGitHub =
  (repository: string, name: string, archive: Buffer, changes: object = {}) =>
  (url: string): Pages => ({
    [`/github/repos/${repository}/releases/latest`]: JSON.stringify({
      tag_name: "1.2",
      assets: [{ name, browser_download_url: `${url}/asset`, digest: `sha256:${digest(archive)}`, ...changes }]
    }),
    "/asset": { redirect: "/store" },
    "/store": archive
  })

const services = LayerNode.compile(LayerNode.group([FSUtil.node, Npm.node, RuntimeFlags.node]))
const install = (release: Release) =>
  fromRelease(release)({ root: "/", instance: { directory: "/", worktree: "/" } }).pipe(Effect.provide(services))

// A program left in the folder would be found by the next test, which would then download nothing.
afterEach(() => {
  vi.unstubAllEnvs()
  for (const name of readdirSync(Path.bin)) rmSync(join(Path.bin, name), { recursive: true })
})

const texlab = (archive: Buffer, changes?: object) =>
  onGitHub("latex-lsp/texlab", "texlab-x86_64-linux.tar.gz", archive, changes)
const elixir = (archive: Buffer) => onGitHub("elixir-lsp/elixir-ls", "elixir-ls-1.2.zip", archive)
const kotlin = zipOf(["kotlin-lsp.sh"])
const terraform = zipOf(["terraform-ls"], ["LICENSE.txt"])
const kotlinPath = "/jetbrains/kotlin-lsp/7/kotlin-lsp-7-linux-x64.zip"
const tinymist = "tinymist-x86_64-unknown-linux-gnu"

// Each row names a release, its pages and the entries that the program folder must hold
// afterwards. The terraform listing puts arm64 first without serving its archive, so a wrong
// choice ends in a 404.
it.live.each<[keyof typeof releases, (url: string) => Pages, readonly string[]]>([
  ["texlab", texlab(tarOf("texlab")), ["texlab"]],
  ["zls", onGitHub("zigtools/zls", "zls-x86_64-linux.tar.xz", xz), ["zls"]],
  ["tinymist", onGitHub("Myriad-Dreamin/tinymist", `${tinymist}.tar.gz`, tarOf(`${tinymist}/tinymist`)), ["tinymist"]],
  [
    "lua",
    onGitHub("LuaLS/lua-language-server", "lua-language-server-1.2-linux-x64.tar.gz", tarOf("bin/lua-language-server")),
    ["lua-language-server-x64-linux"]
  ],
  [
    "clangd",
    onGitHub("clangd/clangd", "clangd-linux-1.2.zip", zipOf(["clangd_1.2/bin/clangd"])),
    ["clangd", "clangd_1.2"]
  ],
  ["elixir", elixir(zipOf(["language_server.sh", "launch.sh", 0o120777], ["launch.sh"])), ["elixir-ls-release"]],
  [
    "kotlin",
    () => ({
      "/github/repos/Kotlin/kotlin-lsp/releases/latest": JSON.stringify({
        tag_name: "kotlin-lsp/v7",
        name: "v7",
        assets: []
      }),
      [kotlinPath]: kotlin,
      [`${kotlinPath}.sha256`]: `${digest(kotlin)} *kotlin.zip\n`
    }),
    ["kotlin-ls"]
  ],
  [
    "terraform",
    (url) => ({
      "/hashicorp/v1/releases/terraform-ls/latest": JSON.stringify({
        url_shasums: `${url}/sums`,
        builds: ["arm64", "amd64"].map((arch) => ({ arch, os: "linux", url: `${url}/${arch}.zip` }))
      }),
      "/sums": `${"0".repeat(64)}  arm64.zip\n${digest(terraform)}  amd64.zip\n`,
      "/amd64.zip": terraform
    }),
    ["terraform-ls"]
  ]
])("installs a release only once for concurrent callers (%#)", ([name, pages, entries]) =>
  Effect.gen(function* () {
    skipWithout("a Unix shell")
    const requests = yield* publish(pages)
    const [program, again] = yield* Effect.all([install(releases[name]), install(releases[name])], { concurrency: 2 })
    // The files in the ZIP archives have mode 0o644, so they run only because the installer makes
    // the program executable. For elixir it does so through the link, whose target "launch.sh" is
    // the script.
    assert.strictEqual(execFileSync(program!, { encoding: "utf8" }), "好\n")
    assert.deepStrictEqual([again, yield* install(releases[name])], [program, program])
    // Holds for all three calls: a path that was requested twice would make the list longer than
    // its set.
    assert.deepStrictEqual(requests, [...new Set(requests)])
    assert.deepStrictEqual(readdirSync(Path.bin), entries)
  })
)

it.live("installs clangd without a symbolic link on Windows, where few users may create one", () =>
  Effect.gen(function* () {
    const archive = zipOf(["clangd_1.2/bin/clangd.exe"])
    yield* publish(onGitHub("clangd/clangd", "clangd-windows-1.2.zip", archive))
    // Without `linked`, the folder "clangd_1.2" is moved to "clangd_latest", the first segment of
    // the program's path. The program is only read, since it is a shell script under the name of a
    // Windows program.
    const program = yield* install(releasesFor({ platform: "win32", arch: "x64" }).clangd)
    assert.strictEqual(readFileSync(program!, "utf8"), script)
    assert.deepStrictEqual(readdirSync(Path.bin), ["clangd_latest"])
  })
)

it.live("installs the dated archive of the Java server, which has a published checksum", () =>
  Effect.gen(function* () {
    const archive = tarOf("plugins/launcher.jar")
    yield* publish(() => ({
      "/eclipse/jdtls/snapshots/latest.txt": "server-1.2.tar.gz\n",
      "/eclipse/jdtls/snapshots/server-1.2.tar.gz": archive,
      "/eclipse/jdtls/snapshots/server-1.2.tar.gz.sha256": digest(archive)
    }))
    const plugins = yield* install(releases.jdtls)
    assert.deepStrictEqual([readdirSync(Path.bin), readdirSync(plugins!)], [["jdtls"], ["launcher.jar"]])
  })
)

// Each row starts with a part of the expected message. The archive cut to 60 bytes is listed with
// the digest of those bytes, so it passes the check and fails in unpacking.
it.live.each<[string, keyof typeof releases, (url: string) => Pages]>([
  ["without a digest", "texlab", texlab(tarOf("texlab"), { digest: null })],
  ["does not match its published digest", "texlab", texlab(tarOf("texlab"), { digest: `sha256:${"0".repeat(64)}` })],
  [
    "no HTTPS address",
    "texlab",
    (url) => ({ ...texlab(tarOf("texlab"))(url), "/asset": { redirect: "http://example.invalid/" } })
  ],
  ["answered 404", "texlab", () => ({})],
  ["does not hold texlab", "texlab", texlab(tarOf("other"))],
  ["Could not install", "texlab", texlab(tarOf("texlab").subarray(0, 60))],
  ["invalid relative path", "elixir", elixir(zipOf(["language_server.sh"], ["../../escaped"]))],
  ["leads out of its archive", "elixir", elixir(zipOf(["language_server.sh", "/bin/sh", 0o120777]))]
])("refuses a release that can't be verified, and removes its files (%#)", ([reason, name, pages]) =>
  Effect.gen(function* () {
    yield* publish(pages)
    assert.include(String(yield* Effect.flip(install(releases[name]))), reason)
    assert.isEmpty(readdirSync(Path.bin))
  })
)

it.live("removes the files of an interrupted download", () =>
  Effect.gen(function* () {
    const requests = yield* publish((url) => ({ ...texlab(tarOf("texlab"))(url), "/store": "stall" }))
    const installing = yield* Effect.forkChild(install(releases.texlab))
    // By the time "/store" is requested, the temporary folder exists, so the interruption has
    // something to remove.
    yield* eventually(() => requests.includes("/store"))
    // Returns only after the installer has removed its folder, so the check needs no waiting.
    yield* Fiber.interrupt(installing)
    assert.isEmpty(readdirSync(Path.bin))
  })
)
