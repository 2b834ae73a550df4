// The language servers that are downloaded from their publishers, with the names of their files.

import { basename } from "node:path"
import { Schema } from "effect"
import { Flag } from "#server/runtime/flag.ts"

/**
 * `fetchAndPlace` calls `find` first and installs what it names. If the result is undefined,
 * nothing is downloaded, and the install ends without an error of its own.
 */
export interface Release {
  /**
   * The program's path within the folder of programs. Its first segment is the file or folder that the install creates.
   */
  readonly program: string
  /** Returns undefined if there is no build for this machine. */
  readonly find: (read: Read) => Promise<Asset | undefined>
}

/** Fetches the text at a URL. */
type Read = (address: string) => Promise<string>

/**
 * The extension of `name` decides how the archive is unpacked. An undefined `sha256` makes the
 * install fail, so `find` passes a missing digest on instead of hiding it.
 */
interface Asset {
  readonly url: string
  readonly name: string
  readonly sha256: string | undefined
  /** The part of the archive to install. Default: all of it. */
  readonly entry?: string
  /** Where the program is, if `program` is only a symbolic link to it. */
  readonly linked?: string
}

interface Machine {
  readonly platform: string
  readonly arch: string
}

export function releasesFor({ platform, arch }: Machine) {
  // A word that isn't in the table stays as it is, unless `otherwise` is given: "linux" stays
  // "linux" in `system`, while `target` turns it into "unknown-linux-gnu".
  const nameFor = (name: string, words: Readonly<Record<string, string>>, otherwise = name) => words[name] ?? otherwise
  const isWindows = platform === "win32"
  const exe = isWindows ? ".exe" : ""
  const archiveType = (extension: string) => (isWindows ? "zip" : extension)
  const cpu = nameFor(arch, { arm64: "aarch64", x64: "x86_64", ia32: "x86" })
  const system = nameFor(platform, { darwin: "macos", win32: "windows" })
  const target = `${cpu}-${nameFor(platform, { darwin: "apple-darwin", win32: "pc-windows-msvc" }, "unknown-linux-gnu")}`

  return {
    zls: {
      program: `zls${exe}`,
      find: findOnGitHub("zigtools/zls", () => ({
        name: `zls-${cpu}-${system}.${archiveType("tar.xz")}`,
        entry: `zls${exe}`
      }))
    },
    texlab: {
      program: `texlab${exe}`,
      find: findOnGitHub("latex-lsp/texlab", () => ({
        name: `texlab-${cpu}-${system}.${archiveType("tar.gz")}`,
        entry: `texlab${exe}`
      }))
    },
    tinymist: {
      program: `tinymist${exe}`,
      find: findOnGitHub("Myriad-Dreamin/tinymist", () => ({
        name: `tinymist-${target}.${archiveType("tar.gz")}`,
        entry: isWindows ? "tinymist.exe" : `tinymist-${target}/tinymist`
      }))
    },
    lua: {
      program: `lua-language-server-${arch}-${platform}/bin/lua-language-server${exe}`,
      find: findOnGitHub("LuaLS/lua-language-server", (tag) => ({
        name: `lua-language-server-${tag}-${platform}-${arch}.${archiveType("tar.gz")}`
      }))
    },
    elixir: {
      program: `elixir-ls-release/language_server.${isWindows ? "bat" : "sh"}`,
      find: findOnGitHub("elixir-lsp/elixir-ls", (tag) => ({ name: `elixir-ls-${tag}.zip` }))
    },
    clangd: {
      // On Windows, few users may create symbolic links.
      program: isWindows ? "clangd_latest/bin/clangd.exe" : "clangd",
      find: findOnGitHub("clangd/clangd", (tag, names) => {
        const baseName = `clangd-${nameFor(platform, { darwin: "mac", win32: "windows" })}-${tag}`
        // The listed names decide the format. On Linux with tag 1.2, "clangd-linux-1.2.zip" is
        // taken if it exists, else the name with ".tar.xz". If that isn't listed either, there is
        // no build.
        const name = names.includes(`${baseName}.zip`) ? `${baseName}.zip` : `${baseName}.tar.xz`
        // The folder keeps the tag in its name, because the installer moves `entry` to the first
        // segment of `linked`. On Windows, the first segment of `program` is used instead.
        return { name, entry: `clangd_${tag}`, ...(!isWindows && { linked: `clangd_${tag}/bin/clangd` }) }
      })
    },
    kotlin: {
      program: `kotlin-ls/kotlin-lsp.${isWindows ? "cmd" : "sh"}`,
      find: async (read) => {
        // The address is built rather than looked up in a listing, so an unsupported machine has
        // to be sorted out here. Otherwise the request for the checksum would be the first to
        // fail.
        if (!["darwin", "linux", "win32"].includes(platform) || !["x64", "arm64"].includes(arch)) return undefined
        // The version comes from the release's title, not its tag: "v7" becomes "7". Without a
        // title, the result is undefined.
        const version = (await latestOnGitHub("Kotlin/kotlin-lsp", read)).name?.replace(/^v/, "")
        const build = `${nameFor(platform, { darwin: "mac", win32: "win" })}-${nameFor(arch, { arm64: "aarch64" })}`
        const folder = `${publisherUrl("jetbrains")}/kotlin-lsp/${version}`
        return version ? withPublishedDigest(`${folder}/kotlin-lsp-${version}-${build}.zip`, read) : undefined
      }
    },
    terraform: {
      program: `terraform-ls${exe}`,
      find: async (read) => {
        const listing = decodeHashiCorp(await read(`${publisherUrl("hashicorp")}/v1/releases/terraform-ls/latest`))
        const machine = {
          arch: nameFor(arch, { arm64: "arm64" }, "amd64"),
          os: nameFor(platform, { win32: "windows" })
        }
        const url = listing.builds.find((build) => build.arch === machine.arch && build.os === machine.os)?.url
        if (url === undefined) return undefined
        const name = basename(url)
        // A line holds a digest, then spaces and a name. The space before the name keeps a longer
        // name with the same ending from matching. Without such a line, the digest is undefined
        // and the install fails.
        const line = (await read(listing.url_shasums)).split("\n").find((one) => one.trimEnd().endsWith(` ${name}`))
        return { url, name, sha256: digestIn(line), entry: `terraform-ls${exe}` }
      }
    },
    jdtls: {
      program: "jdtls/plugins",
      // Only the dated archives have a published checksum.
      find: async (read) => {
        const folder = `${publisherUrl("eclipse")}/jdtls/snapshots`
        return withPublishedDigest(`${folder}/${(await read(`${folder}/latest.txt`)).trim()}`, read)
      }
    }
  } satisfies Record<string, Release>
}

export const releases = releasesFor(process)

/**
 * The keys are also the folders of a mirror, so renaming one changes what a mirror has to serve.
 */
const publishers = {
  github: "https://api.github.com",
  eclipse: "https://download.eclipse.org",
  hashicorp: "https://api.releases.hashicorp.com",
  jetbrains: "https://download-cdn.jetbrains.com"
}

/** Some networks block the publishers. A mirror serves each of them under its name. */
function publisherUrl(name: keyof typeof publishers) {
  // Read on each call, so that `releases`, which is built on import, follows a later change of the
  // variable.
  const mirror = Flag.KESTRUNE_LSP_DOWNLOAD_MIRROR
  return mirror ? `${mirror.replace(/\/$/, "")}/${name}` : publishers[name]
}

const text = Schema.String
const optionalText = Schema.optionalKey(Schema.NullOr(text))

/**
 * Throws if the text isn't JSON of this shape, which makes `find` reject and the install fail
 * instead of reporting no build.
 */
const decodeGitHub = Schema.decodeUnknownSync(
  Schema.fromJsonString(
    Schema.Struct({
      tag_name: text,
      name: optionalText,
      assets: Schema.Array(Schema.Struct({ name: text, browser_download_url: text, digest: optionalText }))
    })
  )
)
const decodeHashiCorp = Schema.decodeUnknownSync(
  Schema.fromJsonString(
    Schema.Struct({ url_shasums: text, builds: Schema.Array(Schema.Struct({ arch: text, os: text, url: text })) })
  )
)

const latestOnGitHub = async (repository: string, read: Read) =>
  decodeGitHub(await read(`${publisherUrl("github")}/repos/${repository}/releases/latest`))

function findOnGitHub(
  repository: string,
  choose: (tag: string, names: readonly string[]) => Omit<Asset, "url" | "sha256">
): Release["find"] {
  return async (read) => {
    const { tag_name: tag, assets } = await latestOnGitHub(repository, read)
    // The tag becomes part of a folder name.
    if (/[/\\]/.test(tag)) return undefined
    const chosen = choose(
      tag,
      assets.map(({ name }) => name)
    )
    const asset = assets.find(({ name }) => name === chosen.name)
    // No asset of the chosen name means no build for this machine. A digest is listed as "sha256:"
    // and 64 digits, of which `digestIn` keeps the digits.
    return asset && { ...chosen, url: asset.browser_download_url, sha256: digestIn(asset.digest) }
  }
}

const withPublishedDigest = async (url: string, read: Read): Promise<Asset> => ({
  url,
  name: basename(url),
  sha256: digestIn(await read(`${url}.sha256`))
})

/**
 * The word boundaries exclude longer runs, such as the 128 digits of a SHA-512 digest. Upper case
 * is accepted, because `download` compares in lower case. Null, undefined or a text without a
 * digest gives undefined.
 */
const digestIn = (line: string | null | undefined) => /\b[\da-f]{64}\b/i.exec(line ?? "")?.[0]
