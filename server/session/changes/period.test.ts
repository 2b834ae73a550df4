import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect } from "effect"
import { expect, test } from "vitest"
import type { FileChange, Patch, SnapshotChanges } from "#server/project/snapshot/snapshot.ts"
import { closePeriod, noteVersion, openPeriod, selectOwnChanges } from "#server/session/changes/period.ts"

const day = 24 * 60 * 60 * 1000

interface Case {
  readonly status?: FileChange["status"]
  /** When the file was changed, relative to the start of a command that took a second. */
  readonly changedMs?: number
  /** Another file had the content before. */
  readonly isMoved?: boolean
  /** It was read while the command ran. */
  readonly isNoted?: boolean
}

/** Returns whether a revert takes back the change of a file that a command may have made. */
async function isTakenBack(
  name: string,
  { status = "modified", changedMs = 500, isMoved = false, isNoted = false }: Case
) {
  const file = join(mkdtempSync(join(tmpdir(), "period-")), name)
  writeFileSync(file, "")
  const began = Date.now() - day
  const entry = (id: string) => ({ mode: "100644", id })
  const change = { path: name, status, before: entry("old"), after: entry("new"), changedMs: began + changedMs }
  const other = { ...change, path: "other", before: entry(isMoved ? "new" : "x"), after: entry("y") }
  const found = {
    patch: { hash: "before", files: [file] },
    changes: new Map([
      [file, change],
      ["other", other]
    ]),
    now: { growing: new Set() }
  } as unknown as SnapshotChanges
  // What the user saves after the snapshot, but before the command, is hers.
  const before = { time: began - 1000 } as Parameters<typeof openPeriod>[0]["before"]
  const period = openPeriod({ before, began, isTimed: true, isExact: () => false })
  if (isNoted) await Effect.runPromise(noteVersion(period, file, Buffer.from("created")))
  period.ended = began + 1000
  const separate = (patch: Patch) => Effect.succeed([patch])
  const patches = await Effect.runPromise(selectOwnChanges({ separate }, period, found))
  closePeriod(period)
  return patches.length > 0
}

test("names a file that no snapshot has, also if its beginning was noted while the command wrote it", async () => {
  const file = join(mkdtempSync(join(tmpdir(), "period-")), "数据.bin")
  writeFileSync(file, "")
  const period = openPeriod({
    before: { time: 0 } as Parameters<typeof openPeriod>[0]["before"],
    began: 0,
    isTimed: true,
    isExact: () => false
  })
  await Effect.runPromise(noteVersion(period, file, Buffer.from("beginning")))
  const found = {
    patch: { hash: "before", files: [], large: [file] },
    changes: new Map(),
    now: { growing: new Set() }
  } as unknown as SnapshotChanges
  const separate = (patch: Patch) => Effect.succeed([patch])
  const patches = await Effect.runPromise(selectOwnChanges({ separate }, period, found))
  closePeriod(period)
  expect(patches).toMatchObject([{ large: [file] }])
})

test("keeps the text that was saved twice if a program writes more than fits into memory", async () => {
  const before = { time: 0 } as Parameters<typeof openPeriod>[0]["before"]
  const period = openPeriod({ before, began: 0, isTimed: true, isExact: () => false })
  closePeriod(period)
  const save = (name: string, text: string) =>
    Effect.runPromise(noteVersion(period, join(tmpdir(), name), Buffer.from(text)))
  await save("论文.md", "她的一段")
  await save("论文.md", "译文")
  for (let count = 0; count < 100; count++) await save(`${count}.csv`, `${count}`.repeat(500_000))
  expect(period.versionsBytes).toBeLessThan(70 * 1024 ** 2)
  expect(period.savedFiles.size).toBeLessThan(100)
  expect([...period.savedFiles.values()]).toEqual(
    expect.arrayContaining([join(tmpdir(), "论文.md"), join(tmpdir(), "99.csv")])
  )
})

test.each<[title: string, name: string, change: Case, isTakenBack: boolean]>([
  ["a text that has changed meanwhile", "论文.md", {}, true],
  ["a text that was saved before", "论文.md", { changedMs: -500 }, false],
  ["a new file with an old time, which may be the only copy", "旧.md", { status: "added", changedMs: -day }, false],
  [
    "a file of a moved folder, which keeps its time",
    "论文.md",
    { status: "added", changedMs: -day, isMoved: true },
    true
  ],
  ["a new file with a slightly later time, as clocks differ", "新.md", { status: "added", changedMs: 1015 }, true],
  ["a new file that somebody has changed since", "新.md", { status: "added", changedMs: 5000 }, false],
  [
    "a new file that was there before somebody has changed it",
    "新.md",
    { status: "added", changedMs: 5000, isNoted: true },
    true
  ],
  ["the lock of an open Word document", "~$论文.docx", { status: "added" }, false],
  ["the deletion of that lock", "~$论文.docx", { status: "deleted" }, false],
  ["the lock of an open LibreOffice document", ".~lock.论文.odt#", { status: "added" }, false],
  ["the lock of Emacs", ".#论文.tex", { status: "deleted" }, false],
  ["the text that Vim is writing", ".论文.tex.swp", {}, false],
  ["the deletion of unsaved text of Vim", ".论文.tex.swp", { status: "deleted" }, true]
])("knows whether a revert takes back %s", async (_, name, change, expected) => {
  expect(await isTakenBack(name, change)).toBe(expected)
})
