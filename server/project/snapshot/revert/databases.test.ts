import { spawn } from "node:child_process"
import { once } from "node:events"
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { Snapshot } from "#server/project/snapshot/snapshot.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { instanceIn } from "#test/instance.ts"
import { scratchFolder } from "#test/scratch.ts"
import { withConfig } from "#test/with-config.ts"

/** Adds a row every 50 ms, and says how many there are, until a certain file exists. */
const writer = `
  const [, mode, stop] = process.argv
  const database = new (require("node:sqlite").DatabaseSync)("文献.db", { timeout: 5000 })
  database.exec("PRAGMA journal_mode = " + mode + "; CREATE TABLE paper (title)")
  let count = 0
  const timer = setInterval(() => {
    database.exec("INSERT INTO paper VALUES (hex(zeroblob(500)))")
    console.log(++count)
    if (!require("node:fs").existsSync(stop)) return
    clearInterval(timer)
    database.close()
  }, 50)`

const endings = ["closed", "killed", "open"] as const

/** Reverts a change of the paper, while or after another program writes into a database. Returns the rows that it wrote. */
const revertBeside = Effect.fnUntraced(function* (folder: string, mode: string, ending: (typeof endings)[number]) {
  const snapshots = yield* Snapshot
  const stop = join(scratchFolder(), "stop")
  const program = spawn(process.execPath, ["-e", writer, mode, stop], {
    cwd: folder,
    stdio: ["ignore", "pipe", "inherit"]
  })
  let rows = 0
  program.stdout.setEncoding("utf8").on("data", (text: string) => (rows = Number(text.trim().split("\n").at(-1))))
  yield* Effect.promise(() => once(program.stdout, "data"))
  const before = yield* snapshots.track()
  writeFileSync(join(folder, "论文.md"), "助手的")
  yield* Effect.sleep("100 millis")
  const changes = yield* snapshots.patch(before!)
  yield* Effect.sleep("100 millis")

  const end = Effect.promise(async () => {
    if (ending === "killed") program.kill("SIGKILL")
    else writeFileSync(stop, "")
    await once(program, "close")
  })
  if (ending !== "open") yield* end
  yield* snapshots.revert([changes!.patch!], () => Effect.void)
  if (ending === "open") yield* end
  return rows
})

it.live.each(
  ["DELETE", "TRUNCATE", "PERSIST", "WAL"].flatMap((mode) => endings.map((ending) => [mode, ending] as const))
)("the rows of a program stay when the paper is reverted (%s, %s)", ([mode, ending]) =>
  Effect.scopedWith((scope) =>
    Effect.gen(function* () {
      const folder = scratchFolder({ "论文.md": "她的" })
      const instance = { ...instanceIn(folder, scope), worktree: "/" }
      const rows = yield* revertBeside(folder, mode, ending).pipe(Effect.provideService(InstanceRef, instance))
      assert.strictEqual(readFileSync(join(folder, "论文.md"), "utf8"), "她的")
      using database = new DatabaseSync(join(folder, "文献.db"))
      assert.isAtLeast(database.prepare("SELECT * FROM paper").all().length, rows)
      assert.deepEqual({ ...database.prepare("PRAGMA integrity_check").get() }, { integrity_check: "ok" })
    })
  ).pipe(withConfig(Snapshot.node, {}))
)
