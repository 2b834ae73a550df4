/*
 * Checks that `readManagedPreferences` moves on from a profile that can't be converted to the next
 * one, and removes the metadata. The platform and the folder are passed as arguments and the
 * conversion is mocked, so the test needs neither macOS nor its tool.
 */
import { userInfo } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { readManagedPreferences } from "#server/config/source/managed.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { AppProcess, type RunResult } from "#server/runtime/process/child-process.ts"
import { folderWith } from "#test/tool.ts"

it.live("reads the first valid profile, without its metadata", () =>
  Effect.gen(function* () {
    const name = "com.quorvel.kestrune.plist"
    const folder = folderWith({ [join(userInfo().username, name)]: "broken", [name]: "" })
    const stdout = Buffer.from('{"PayloadUUID": "1", "share": "disabled"}')
    // The mock succeeds just for the computer's profile, told by the last argument. The user's
    // profile gets exit code 1 and must be skipped, although its output looks valid.
    const plutil = Layer.mock(AppProcess, {
      run: (command) =>
        Effect.succeed({
          exitCode: "args" in command && command.args.at(-1) === join(folder, name) ? 0 : 1,
          stdout
        } as RunResult)
    })
    const read = (platform: NodeJS.Platform) =>
      Effect.provide(readManagedPreferences(platform, folder), [plutil, FSUtil.layer])
    assert.deepStrictEqual(yield* read("darwin"), {
      source: `mobileconfig:${join(folder, name)}`,
      text: '{"share":"disabled"}'
    })
    assert.isUndefined(yield* read("linux"))
  })
)
