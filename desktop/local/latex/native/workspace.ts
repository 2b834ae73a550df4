// What an operation of the agent works on: one project, as it is at this moment.

import type { NativeOperationName } from "#common/latex/native/operations.ts"
import type { NativeArguments } from "#common/latex/native/schema.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { ProjectFile } from "#desktop/local/latex/files/files.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import type { Compiles } from "#desktop/local/latex/native/compiles.ts"
import type { Matches } from "#desktop/local/latex/native/matches.ts"
import type { Project } from "#desktop/local/latex/projects/projects.ts"

export interface Workspace extends Latex {
  project: Project
  compiles: Compiles
  matches: Matches
  /** The file that the user has open. */
  activePath: string | undefined
  /** What the JSON of one result may take. A result that is too long for the model loses its meaning when it is cut. */
  budgetBytes: number
}

/** A table of operations. The description is what the model reads in the catalogue. */
export type Operations<Name extends NativeOperationName, Result> = {
  [Each in Name]: { description: string; run(workspace: Workspace, given: NativeArguments<Each>): Result }
}

export interface TextFile extends ProjectFile {
  text: string
}

export function textFile({ files, project }: Workspace, path: string): TextFile {
  const file = files.get(project.id, plainPath(path))
  if (file.kind !== "text") throw new HttpError("invalid", `不是 UTF-8 文本文件：${file.path}`)
  return { ...file, text: files.text(file) }
}

/** For arguments that mean nothing in another text, such as a line number. */
export function currentTextFile(workspace: Workspace, given: { path: string; expected_version: number }) {
  const file = textFile(workspace, given.path)
  if (file.version === given.expected_version) return file
  throw new HttpError("conflict", `${file.path} 已变化（当前版本 ${file.version}），请重新读取后再试`)
}

/** Models like to write "./main.tex". */
export const plainPath = (path: string) => path.trim().replace(/^(\.[/\\])+/, "")

export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/** As many of the first rows as fit. */
export function fitting<Row>(rows: readonly Row[], budgetBytes: number) {
  let left = budgetBytes
  const cut = rows.findIndex((row) => (left -= jsonBytes(row) + 1) < 0)
  return { rows: cut < 0 ? rows : rows.slice(0, cut), truncated: cut >= 0 }
}
