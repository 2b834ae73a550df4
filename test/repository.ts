// Creates folders and git repositories with shell scripts, and reads their state.

import { execFileSync } from "node:child_process"
import { lstatSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, realpathSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { skipWithout } from "#test/skip.ts"

/** Runs a shell script in a folder, stops at its first failure, and returns its output. */
export function sh(folder: string, script: string) {
  skipWithout("a Unix shell")
  const env = { ...process.env, ...author }
  return execFileSync("bash", ["-ec", script], { cwd: folder, env, stdio: "pipe" }).toString()
}

export function newFolder(script = "") {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "项目 ")))
  if (script !== "") sh(folder, script)
  return folder
}

/** The files that the script creates are the first commit, on the branch "main". */
export const newRepository = (script = "") =>
  newFolder(`git init -q -b main\n${script}\ngit add -A; git commit -q --allow-empty -m "$PWD"`)

/**
 * Maps every name to its kind, mode and content. Bytes are read as Latin-1, one character each, so that any content can
 * be compared.
 */
export function stateOf(folder: string) {
  const state: Record<string, string> = {}
  const bytes = (name: string) => Buffer.concat([Buffer.from(folder), Buffer.from(name, "latin1")])
  const folders = [""]
  for (const parent of folders) {
    for (const own of readdirSync(bytes(parent), "latin1").filter((name) => name !== ".git")) {
      const name = `${parent}/${own}`
      const found = lstatSync(bytes(name))
      if (found.isDirectory()) folders.push(name)
      if (found.isSymbolicLink()) state[name] = `link to ${readlinkSync(bytes(name), "latin1")}`
      else state[name] = `${found.mode.toString(8)} ${found.isFile() ? readFileSync(bytes(name), "latin1") : ""}`
    }
  }
  return state
}

const author = {
  GIT_AUTHOR_NAME: "t",
  GIT_AUTHOR_EMAIL: "t@t.test",
  GIT_COMMITTER_NAME: "t",
  GIT_COMMITTER_EMAIL: "t@t.test"
}
