/*
 * Checks which Windows paths are tried for a command, on any platform because "win32" is passed
 * in.
 */
import { assert, it } from "vitest"
import { Path } from "#server/runtime/global.ts"
import { candidatePaths } from "#server/runtime/process/which.ts"

const B = String.raw

it.each<[string, readonly string[]]>([
  ["npx", [B`C:\Node\npx.exe`, B`C:\Node\npx.cmd`, B`D:\工具 箱\npx.exe`, B`D:\工具 箱\npx.cmd`]],
  ["node.EXE", [B`C:\Node\node.EXE`, B`D:\工具 箱\node.EXE`]],
  [B`E:\R\bin\R`, [B`E:\R\bin\R.exe`, B`E:\R\bin\R.cmd`]]
])("tries the extensions of Windows for %s", (command, expected) => {
  // The relative folder is skipped, the quotes are removed, and the empty extension after the last
  // semicolon adds no path.
  const environment = { Path: B`C:\Node;relative;"D:\工具 箱"`, PATHEXT: ".EXE;.CMD;" }
  const found = candidatePaths(command, environment, "win32")
  assert.deepStrictEqual(found.slice(0, expected.length), expected)
  assert.isEmpty(found.slice(expected.length).filter((path) => !path.startsWith(Path.bin.replaceAll("/", "\\"))))
})
