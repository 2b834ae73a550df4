// Parses the address of a git repository in all its usual forms.

import { fileURLToPath } from "node:url"
import { Schema } from "effect"
import { withoutAbsent } from "#common/json.ts"

export interface RepositoryReference {
  /** Includes the port, if any. "file" for a folder on this computer. */
  readonly host: string
  readonly path: string
  readonly segments: readonly string[]
  readonly owner?: string
  readonly repo: string
  /** The address for "git clone". It may contain a password. */
  readonly remote: string
  /** The text for the user. */
  readonly label: string
  /** The protocol of a URL, with its colon. */
  readonly protocol?: string
}

class InvalidReferenceError extends Schema.TaggedError<InvalidReferenceError>()("InvalidReferenceError", {
  repository: Schema.String,
  message: Schema.String
}) {}

class UnsupportedLocalRepositoryError extends Schema.TaggedError<UnsupportedLocalRepositoryError>()(
  "UnsupportedLocalRepositoryError",
  { repository: Schema.String, message: Schema.String }
) {}

/** Throws unless the text names a repository on another computer. */
export function parseRemote(repository: string) {
  const reference = parseRepositoryReference(repository)
  if (reference === undefined) {
    const message = "Repository must be a git URL, host/path reference, or GitHub owner/repo shorthand"
    throw new InvalidReferenceError({ repository, message })
  }
  if (reference.host !== "file") return reference
  throw new UnsupportedLocalRepositoryError({ repository, message: "Local file repositories are not supported" })
}

export function parseRepositoryReference(text: string): RepositoryReference | undefined {
  const written = text.trim().replace(/\/+$/, "")
  const shorthand = /^github:([^/\s]+)\/([^/\s]+)$/.exec(written)
  if (shorthand !== null) return buildRemote({ host: github, segments: shorthand.slice(1) })

  if (!written.includes("://")) {
    // user@host:path, the short form for ssh
    const [, host, path] = /^(?:[^@/\s]+@)?([^:/\s]+):(.+)$/.exec(written) ?? []
    if (host && path) return buildRemote({ host, segments: path.split("/"), remote: written })
    const segments = written.split("/")
    const [first = "", ...rest] = segments
    if (rest.length > 0 && looksLikeHost(first)) return buildRemote({ host: first, segments: rest })
    return rest.length === 1 ? buildRemote({ host: github, segments }) : undefined
  }

  const url = URL.parse(written)
  if (url === null) return undefined
  if (url.protocol === "file:") return buildFile(url, written)
  const segments = url.pathname.split("/")
  // All forms of an address on GitHub become the same one.
  const remote = url.host === github ? undefined : written
  return buildRemote({ host: url.host, segments, remote, protocol: url.protocol })
}

const github = "github.com"

/** Names of owners on GitHub contain no dot. */
const looksLikeHost = (segment: string) => segment === "localhost" || /^[^.]+(\.[^.]+)+$/.test(segment)

interface RemoteParts {
  readonly host: string
  readonly segments: readonly string[]
  readonly remote?: string | undefined
  readonly protocol?: string
}

function buildRemote({ host: written, segments: rawSegments, remote, protocol }: RemoteParts) {
  const host = written.toLowerCase()
  const segments = rawSegments.map((segment) => segment.replace(/\.git$/, "")).filter(Boolean)
  if (segments.length === 0 || !isSafeHost(host) || !segments.every(isSafeSegment)) return undefined
  const path = segments.join("/")
  const hasOwner = segments.length === 2
  return {
    host,
    path,
    segments,
    ...(hasOwner && { owner: segments[0]! }),
    repo: segments.at(-1)!,
    remote: remote ?? `https://${host}/${path}.git`,
    label: host === github && hasOwner ? path : `${host}/${path}`,
    ...withoutAbsent({ protocol })
  }
}

const isSafeHost = (host: string) => /^[a-z\d]([a-z\d.-]*[a-z\d])?(:\d+)?$/.test(host)
/** Segments become part of a folder's name and of git's arguments. */
const isSafeSegment = (segment: string) => /^(?!-|\.{1,2}$)[^\s\\/:*?"<>|\p{C}]+$/u.test(segment)

function buildFile(url: URL, remote: string) {
  const path = filePath(url)
  const segments = path.split(/[/\\]+/).flatMap((piece) => piece.replace(/:$/, "") || [])
  if (segments.length === 0) return undefined
  const repo = segments.at(-1)!.replace(/\.git$/, "")
  return { host: "file", path, segments, repo, remote, label: path, protocol: url.protocol }
}

function filePath(url: URL) {
  try {
    return fileURLToPath(url)
  } catch {
    // On Windows, the URL of a file needs a drive, and elsewhere it can't name another computer.
    return url.pathname
  }
}

/** Whether git accepts the name of a branch. */
export const isBranchName = (name: string) =>
  /^(?![-./])(?!.*(\.\.|@\{|\/[./]|\.lock(\/|$)))[^\s~^:?*[\\\p{C}]+$/u.test(name) && !/[./]$/.test(name)
