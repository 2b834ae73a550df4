import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { shellCommand } from "#server/project/shell/command.ts"
import { runCommand } from "#server/tool/shell/run.ts"

it.effect.each<[string, string, string]>([
  [String.raw`\\nas\论文`, "cmd.exe", "can't work in a network folder"],
  [String.raw`\\nas\论文`, "powershell.exe", "started"],
  [String.raw`D:\论文`, "cmd.exe", "started"]
])("in %s, %s: %s", ([cwd, shell, expected]) =>
  Effect.gen(function* () {
    const command = shellCommand(shell, "del *.aux", { cwd, env: {} }, "win32")
    const watcher = { canWrite: true, onOutput: () => Effect.void, stopWhen: Effect.never }
    const error = yield* Effect.flip(
      runCommand({ spawn: () => Effect.die("started") } as never, command, watcher)
    ).pipe(Effect.catchDefect((defect) => Effect.succeed(new Error(String(defect)))))
    assert.include(error.message, expected)
  })
)
