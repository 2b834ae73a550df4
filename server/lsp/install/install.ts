// Installs language servers into the app's program folder. Downloads to a temporary folder first, so that a failed
// download leaves nothing behind.

import { createHash } from "node:crypto"
import { createReadStream, createWriteStream } from "node:fs"
import { chmod, mkdir, rm, stat, symlink } from "node:fs/promises"
import { dirname, join, relative, resolve } from "node:path"
import { Readable } from "node:stream"
import { text } from "node:stream/consumers"
import { pipeline } from "node:stream/promises"
import { Effect } from "effect"
import { move } from "#common/node/file-in-use.ts"
import { LSPError } from "#server/lsp/error.ts"
import type { Release } from "#server/lsp/install/release.ts"
import { errorMessage, rootCause } from "#server/runtime/error/text.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { secureFetch } from "#server/runtime/secure-fetch.ts"

const installTimeoutMs = 10 * 60 * 1000

/**
 * Installs a program unless `installed` finds it, and returns its path. The lock is shared with other processes, so
 * concurrent callers install only once.
 */
export const installOnce = <E, R, E2, R2>(
  name: string,
  installed: Effect.Effect<string | undefined, E, R>,
  install: Effect.Effect<unknown, E2, R2>
) =>
  Flock.withLock(
    `lsp-install:${name}`,
    Effect.gen(function* () {
      const found = yield* installed
      if (found !== undefined) return found
      yield* Effect.logInfo("installing language server", { name })
      yield* Effect.timeout(install, installTimeoutMs)
      return yield* installed
    }),
    { timeoutMs: installTimeoutMs + 60_000 }
  ).pipe(Effect.mapError((cause) => new LSPError({ message: `Could not install ${name}: ${errorMessage(cause)}` })))

/**
 * Interruption aborts the download, and waits until its temporary folder is removed, because the next install uses the
 * same one.
 */
export const installRelease = (release: Release) =>
  Effect.callback<void, Error>((resume, signal) => {
    const work = fetchAndPlace(release, signal).then(
      () => resume(Effect.void),
      (error: Error) => resume(Effect.fail(rootCause(error)))
    )
    return Effect.promise(() => work)
  })

async function fetchAndPlace({ program, find }: Release, signal: AbortSignal) {
  const asset = await find((address) => fetchText(address, signal))
  if (asset === undefined) return
  const { url, name, sha256, entry = ".", linked } = asset
  if (sha256 === undefined) throw new Error(`${name} is published without a digest`)

  const staging = join(Path.bin, `.${firstSegment(program)}.partial`)
  await remove(staging)
  await mkdir(staging, { recursive: true })
  try {
    const archive = join(staging, "archive")
    const content = join(staging, "content")
    await download(url, sha256, archive, signal)
    await unpack(archive, name, content)

    const executable = linked ?? program
    const top = firstSegment(executable)
    const staged = join(content, entry, relative(top, executable))
    if (!(await stat(staged).catch(() => undefined))) throw new Error(`${name} does not hold ${executable}`)
    await chmod(staged, 0o755)
    await remove(join(Path.bin, top))
    await move(join(content, entry), join(Path.bin, top))
    if (linked === undefined) return
    await remove(join(Path.bin, program))
    await symlink(linked, join(Path.bin, program))
  } finally {
    await remove(staging)
  }
}

const firstSegment = (path: string) => path.split("/")[0]!
const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 })

const fetchText = async (address: string, signal: AbortSignal) => (await secureFetch(address, signal)).text()

/** Fails if the file doesn't match its published checksum. */
async function download(address: string, sha256: string, file: string, signal: AbortSignal) {
  const hash = createHash("sha256")
  const { body } = await secureFetch(address, signal)
  async function* hashChunks() {
    for await (const chunk of body ?? []) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(hashChunks, createWriteStream(file), { signal })
  if (hash.digest("hex") !== sha256.toLowerCase()) throw new Error(`${address} does not match its published digest`)
}

/** Unpacks an archive. The extension of `name`, its published file name, determines the format. */
async function unpack(archive: string, name: string, folder: string) {
  await mkdir(folder, { recursive: true })
  if (name.endsWith(".zip")) return extractZip(archive, folder)
  if (name.endsWith(".tar.gz")) return extractTar(createReadStream(archive), folder)
  if (!name.endsWith(".tar.xz")) throw new Error(`${name} is no archive of a known kind`)
  const { default: xz } = await import("xz-decompress")
  const packed = Readable.toWeb(createReadStream(archive)) as ReadableStream<Uint8Array>
  return extractTar(Readable.fromWeb(new xz.XzReadableStream(packed)), folder)
}

async function extractTar(source: Readable, cwd: string) {
  const { extract } = await import("tar")
  await pipeline(source, extract({ cwd, strict: true, preserveOwner: false }))
}

const fileType = 0o170000
const symbolicLink = 0o120000

/**
 * The library rejects absolute paths and "..". With many small files, it takes half the time of the one that reads
 * documents.
 */
async function extractZip(archive: string, folder: string) {
  const { openPromise } = await import("yauzl")
  const zip = await openPromise(archive)
  const links = new Map<string, string>()
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName.endsWith("/")) continue
    const path = join(folder, entry.fileName)
    const mode = entry.externalFileAttributes >>> 16
    await mkdir(dirname(path), { recursive: true })
    const content = await zip.openReadStreamPromise(entry)
    if ((mode & fileType) === symbolicLink) links.set(path, await text(content))
    else await pipeline(content, createWriteStream(path, { mode: (mode & 0o111) | 0o644 }))
  }
  // Links are created last, so that no file is written through one.
  for (const [path, target] of links) {
    if (!contains(folder, resolve(dirname(path), target))) throw new Error(`The link ${path} leads out of its archive`)
    await symlink(target, path)
  }
}
