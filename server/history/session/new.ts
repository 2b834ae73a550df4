// Creates the record of a new session.

import { relative } from "node:path"
import { generateID } from "#common/identifier.ts"
import { EmptyTokens, type Session } from "#common/records/session.ts"
import { Slug } from "#server/history/session/slug.ts"
import { defaultTitle } from "#server/history/title.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { version } from "#server/runtime/version.ts"

interface Place {
  readonly directory: string
  /** Root of the working tree that holds the directory. */
  readonly worktree: string
  readonly projectID: string
}

/** `fields` override the defaults. */
export const newSession = (
  { directory, worktree, projectID }: Place,
  now: number,
  fields: Partial<Session>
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
  ...fields,
  title: fields.title || defaultTitle(now, fields.parentID !== undefined)
})

/** Outside of any repository the worktree is "/". On Windows no path is relative to that, so the whole one is used. */
const pathIn = (worktree: string, directory: string) =>
  withSlashes(worktree === "/" ? directory : relative(worktree, directory)).replace(/^\//, "")
