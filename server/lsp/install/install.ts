// Installs a language server among the server's own programs: whole or not at all, and once however many need it.

import { chmod, rm, stat, symlink, mkdir } from "node:fs/promises"
import { join, relative } from "node:path"
import { Effect } from "effect"
import { move } from "#common/held.ts"
import { LSPError } from "#server/lsp/error.ts"
import { unpack } from "#server/lsp/install/archive.ts"
import { download, fetchText } from "#server/lsp/install/download.ts"
import type { Release } from "#server/lsp/install/release.ts"
import { errorMessage, innermost } from "#server/runtime/error/text.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { Path } from "#server/runtime/global.ts"

const limitMs = 10 * 60 * 1000

/** Gives what `installed` finds afterwards. Another folder or another process may have installed it meanwhile. */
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
      yield* Effect.timeout(install, limitMs)
      return yield* installed
    }),
    { timeoutMs: limitMs + 60_000 }
  ).pipe(Effect.mapError((cause) => new LSPError({ message: `Could not install ${name}: ${errorMessage(cause)}` })))

/** Interruption stops the download, and waits until its folder is gone: the next install will use the same. */
export const installRelease = (release: Release) =>
  Effect.callback<void, Error>((resume, signal) => {
    const work = fetchAndPlace(release, signal).then(
      () => resume(Effect.void),
      (error: Error) => resume(Effect.fail(innermost(error)))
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
    const [archive, content] = [join(staging, "archive"), join(staging, "content")]
    await download(url, sha256, archive, signal)
    await unpack(archive, name, content)

    const place = linked ?? program
    const top = firstSegment(place)
    const staged = join(content, entry, relative(top, place))
    if (!(await stat(staged).catch(() => undefined))) throw new Error(`${name} does not hold ${place}`)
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
