// The record of a new conversation.

import { relative } from "node:path"
import { generateID } from "#common/identifier.ts"
import { EmptyTokens, type Session } from "#common/session.ts"
import { Slug } from "#server/history/session/slug.ts"
import { defaultTitle } from "#server/history/title.ts"
import { slashed } from "#server/runtime/file/path.ts"
import { version } from "#server/runtime/version.ts"

interface Place {
  readonly directory: string
  /** Root of the working tree that holds the directory. */
  readonly worktree: string
  readonly projectID: string
}

/** `given` goes before what is usual. */
export const newSession = (
  { directory, worktree, projectID }: Place,
  now: number,
  given: Partial<Session>
): Session => ({
  id: generateID("session"),
  slug: Slug.create(),
  projectID,
  directory,
  path: pathIn(worktree, directory),
  version,
  cost: 0,
  tokens: EmptyTokens,
  time: { created: now, updated: now },
  ...given,
  title: given.title || defaultTitle(now, given.parentID !== undefined)
})

/** Outside of any repository the worktree is "/", below which all drives of a Windows computer lie. */
const pathIn = (worktree: string, directory: string) =>
  slashed(worktree === "/" ? directory : relative(worktree, directory)).replace(/^\//, "")
