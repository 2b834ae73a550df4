import { expect, test } from "vitest"
import { historyOf, revertedSteps } from "#server/project/snapshot/revert/file-history.ts"

const content = (id: string) => ({ mode: "100644", id })

/** Each letter is a content. "agent a>b" is an edit of the turn's file tools, "others a>b" one of somebody else. */
function revert(change: string, edits: readonly string[], rest: string) {
  const contentsOf = (text: string) => {
    const [before = "", after = ""] = text.split(">")
    return { before: content(before), after: content(after) }
  }
  const reported = edits.map((edit) => {
    const [author, states = ""] = edit.split(" ")
    return { ...contentsOf(states), isOwn: author === "agent" }
  })
  const isChangedSince = rest === "changed since"
  const history = historyOf(contentsOf(change), reported, isChangedSince)
  const steps = revertedSteps(history, { includesRest: rest !== "tools only", isChangedSince })
  return steps.map(({ before, after, author }) => `${author} ${before.id}>${after.id}`)
}

test.each<[title: string, change: string, edits: string[], rest: string, reverted: string[]]>([
  ["all that a command has changed", "a>b", [], "command", ["unknown a>b"]],
  ["an edit, without what the user wrote before and after it", "a>d", ["agent b>c"], "tools only", ["agent b>c"]],
  [
    "two edits with the user's between them",
    "a>d",
    ["agent a>b", "agent c>d"],
    "tools only",
    ["agent a>b", "agent c>d"]
  ],
  ["nothing of another conversation", "a>b", ["others a>b"], "tools only", []],
  ["a command's changes around that of others", "a>d", ["others b>c"], "command", ["unknown a>b", "unknown c>d"]],
  [
    "what a command has made of a version that was saved meanwhile",
    "a>c",
    ["others b>b"],
    "command",
    ["unknown a>b", "unknown b>c"]
  ],
  ["the same if that version is also the last one", "a>b", ["others b>b"], "command", ["unknown a>b"]],
  ["an edit that others have brought back before it", "a>b", ["others b>c", "agent c>b"], "tools only", ["agent c>b"]],
  [
    "an edit beside a command, which may have cut the first version",
    "a>c",
    ["agent b>c"],
    "command",
    ["unknown a>a", "agent b>c"]
  ],
  [
    "what a command has made of a version that was saved after an edit",
    "a>d",
    ["agent a>b", "others c>c"],
    "command",
    ["unknown a>a", "agent a>b", "unknown c>d"]
  ],
  [
    "an edit that was reported only after a later version was noted",
    "a>c",
    ["others c>c", "agent a>b"],
    "command",
    ["unknown a>a", "agent a>b"]
  ],
  ["nothing, but keeps the version before a command and a later save", "a>b", [], "changed since", ["unknown a>a"]],
  ["the same with an edit before both", "a>c", ["agent a>b"], "changed since", ["unknown a>a", "agent a>b"]]
])("a revert takes back %s", (_, change, edits, rest, reverted) => {
  expect(revert(change, edits, rest)).toEqual(reverted)
})
