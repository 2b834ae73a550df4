// Creates, removes and lists the working trees of a repository.

import { resolve } from "node:path"
import { Effect } from "effect"
import type { Repository } from "#server/project/git/repository.ts"
import { gitOutput, patternEnvironment } from "#server/project/git/run.ts"

export interface WorktreeEntry {
  readonly directory: string
  readonly kind: "main" | "linked"
  /** Without "refs/heads/"; absent for a detached checkout. */
  readonly branch?: string
}

type RepositoryRoot = Pick<Repository, "worktree">

/** Without `branch`, HEAD is detached. With `empty`, no files are checked out. */
function create(input: {
  readonly repository: RepositoryRoot
  readonly directory: string
  readonly branch?: string | undefined
  readonly empty?: boolean
}) {
  const head = input.branch === undefined ? ["--detach"] : ["-b", input.branch]
  const args = ["worktree", "add", ...(input.empty ? ["--no-checkout"] : []), ...head, "--", input.directory, "HEAD"]
  const gitOptions = { cwd: input.repository.worktree, environment: patternEnvironment }
  return Effect.asVoid(gitOutput(args, gitOptions, "Failed to create git worktree"))
}

interface Removal {
  /** With `gitDirectory`, git can run in a folder that isn't the working tree. */
  readonly repository: RepositoryRoot & Partial<Repository>
  readonly directory: string
  readonly force: boolean
}

function remove({ repository: { worktree, gitDirectory }, directory, force }: Removal) {
  const args = ["worktree", "remove", ...(force ? ["--force"] : []), "--", directory]
  const options = { cwd: worktree, ...(gitDirectory !== undefined && { environment: { GIT_DIR: gitDirectory } }) }
  return Effect.asVoid(gitOutput(args, options, "Failed to remove git worktree"))
}

/** Lists the main working tree first. */
const list = ({ worktree }: RepositoryRoot) =>
  Effect.map(
    gitOutput(["worktree", "list", "--porcelain"], { cwd: worktree }, "Failed to read git worktrees"),
    (text) => parseWorktreeList(text.toString())
  )

export const worktree = { create, remove, list }

/** Paths are not trimmed: "论文 " is another folder than "论文". */
const parseWorktreeList = (text: string): readonly WorktreeEntry[] =>
  text
    .split(/^worktree /m)
    .slice(1)
    .map((entry, index) => {
      const [path = "", ...facts] = entry.split(/\r?\n/)
      const branch = facts.find((fact) => fact.startsWith("branch "))?.replace(/^branch (refs\/heads\/)?/, "")
      return { directory: resolve(path), kind: index === 0 ? "main" : "linked", ...(branch && { branch }) }
    })
