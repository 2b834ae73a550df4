/*
 * Checks how `listChanges` names files relative to the session's directory and when it reuses the
 * records of an earlier list. The reuse tests pass one result back in as `known`.
 */
import { expect, test } from "vitest"
import { listChanges } from "#renderer/session/review/data/change.ts"

/**
 * The default patch begins like a hunk header, so `lacksLines` is false for it; an empty patch
 * with 1 addition makes it true.
 */
const changed = (file: string, patch = "@@ 甲") => ({ file, patch, additions: 1, deletions: 0 })

// In the third case `章/一` and `章/二/a.md` share one folder, which leaves one step up and then
// `二/a.md`. In the last, `/论文二` merely begins with the same characters as the root, so the path
// stays as it is.
test.for([
  ["/论文", "/论文", "章/a.md", "章/a.md"],
  ["/论文/章", "/论文", "章/a.md", "a.md"],
  ["C:\\论文\\章\\一", "C:\\论文\\", "章/二/a.md", "../二/a.md"],
  ["/论文二", "/论文", "a.md", "a.md"]
] as const)(
  "in the directory %s of the repository %s, the file %s is called %s",
  ([directory, worktree, file, named]) => {
    expect(listChanges([changed(file)], { directory, worktree }, [])).toMatchObject([
      { file: named, repositoryPath: file }
    ])
  }
)

test("a file gets a new record only if it has changed again or was listed without its lines", () => {
  const place = { directory: "/论文", worktree: "/论文" }
  const known = listChanges([changed("a"), changed("b"), changed("c", "")], place, [])
  const next = listChanges([changed("a"), changed("b", "@@ 乙"), changed("c", "")], place, known)
  // `includes` compares by identity, so an equal copy of a record would count as new.
  expect(next.map((change) => known.includes(change))).toEqual([true, false, false])
})

test("a file keeps its record while the user comments on it, even if its changes are undone", () => {
  const place = { directory: "/论文", worktree: "/论文" }
  const known = listChanges([changed("a"), changed("b"), changed("c")], place, [])
  const next = listChanges([changed("a", "@@ 乙"), changed("b", "@@ 乙")], place, known, (file) => file !== "b")
  // `a` keeps its place although its old record replaces the new one, because a Map retains the
  // position of an existing key; `c` is no longer listed and comes last.
  expect(next.map(({ file, patch }) => [file, patch])).toEqual([
    ["a", "@@ 甲"],
    ["b", "@@ 乙"],
    ["c", "@@ 甲"]
  ])
})
