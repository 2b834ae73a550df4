// A package registry on loopback.

import { createHash } from "node:crypto"
import { once } from "node:events"
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect } from "effect"
import { create } from "tar"

export interface Published {
  readonly manifest: { readonly name: string; readonly [member: string]: unknown }
  readonly files?: Readonly<Record<string, string>>
  /** The archive doesn't match the digest in the registry. */
  readonly isTampered?: boolean
}

/** Every package has the single version 1.0.0. */
export const startRegistry = Effect.gen(function* () {
  const bodies = new Map<string, string | Buffer>()
  const requests: string[] = []
  const server = createServer(({ url = "" }, response) => {
    requests.push(url)
    const body = bodies.get(decodeURIComponent(url))
    response.writeHead(body === undefined ? 404 : 200, { "cache-control": "no-store" }).end(body ?? "{}")
  })
  // The server lives as long as the caller's scope. `close` alone would wait for connections that
  // are still in use, so they are broken too.
  yield* Effect.acquireRelease(
    Effect.promise(() => once(server.listen(0, "127.0.0.1"), "listening")),
    () => Effect.sync(() => server.close().closeAllConnections())
  )
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  /** Publishes a package, and returns the address of its archive. */
  const publish = ({ manifest: given, files, isTampered }: Published) => {
    const manifest = { version: "1.0.0", ...given }
    // `files` is spread last, so a `package.json` in it replaces the generated one.
    const archive = pack({ "package.json": JSON.stringify(manifest), ...files })
    const path = `/${given.name}/-/package-1.0.0.tgz`
    const dist = { tarball: url + path, integrity: `sha512-${createHash("sha512").update(archive).digest("base64")}` }
    const versions = { "1.0.0": { ...manifest, dist } }
    bodies.set(`/${given.name}`, JSON.stringify({ name: given.name, "dist-tags": { latest: "1.0.0" }, versions }))
    // The digest was taken from `archive`. A tampered package serves other bytes, with an added
    // `other.js`, under that same digest.
    bodies.set(path, isTampered ? pack({ "package.json": JSON.stringify(manifest), "other.js": "" }) : archive)
    return dist.tarball
  }

  /** Makes the installer use this registry, whatever the developer's own settings are. */
  const environment = { npm_config_registry: url, NPM_CONFIG_REGISTRY: url, npm_config_noproxy: "127.0.0.1" }
  return { environment, publish, requests }
})

/**
 * Writes the files to a new temporary folder and returns them as a gzipped tar, under the
 * `package` folder that npm archives have. `sync` makes the archive complete before `read`. Names
 * must be flat, because no subfolders are created.
 */
function pack(files: Readonly<Record<string, string>>) {
  const folder = mkdtempSync(join(tmpdir(), "package-"))
  mkdirSync(join(folder, "package"))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, "package", name), text)
  return create({ cwd: folder, gzip: true, sync: true }, ["package"]).read()!
}
