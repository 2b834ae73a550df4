// The folder in which a project is compiled: a copy of its files, and the auxiliary files of the last job.

import { createHash } from "node:crypto"
import { createReadStream, existsSync, statSync } from "node:fs"
import { mkdir, readdir, readFile, realpath, rm, writeFile } from "node:fs/promises"
import { dirname, join, relative, sep } from "node:path"
import * as z from "zod/mini"
import { parseJson } from "#common/json.ts"

export type BuildFolder = Awaited<ReturnType<typeof prepareFolder>>

export interface Source {
  path: string
  /** Changes whenever the content does. */
  revision: string
  size: number
  /** Undefined for a folder. */
  read?: () => Uint8Array
  /** Undefined for an asset. */
  text?: () => string
}

const MadeFile = z.object({
  inputDigest: z.string(),
  /** What the tool has complained about. */
  errors: z.array(z.object({ file: z.optional(z.string()), line: z.optional(z.number()), message: z.string() }))
})

const State = z.object({
  /** The engine and the main file. */
  setup: z.string(),
  /** By path: the revision that was copied, and the copy's modification time. */
  copies: z.array(z.tuple([z.string(), z.object({ revision: z.string(), modifiedAt: z.optional(z.number()) })])),
  /** Whether the last job found errors in the document. */
  hadErrors: z.boolean(),
  /** By path: the files that BibTeX and other tools have written. */
  made: z.array(z.tuple([z.string(), MadeFile]))
})

export const REMOVE_OPTIONS = { recursive: true, force: true, maxRetries: 5 }

/** The folder is reused only after `keep`, so a job that is killed can't affect the next one. */
export async function prepareFolder(base: string, setup: string, sources: readonly Source[], signal: AbortSignal) {
  await mkdir(join(base, "home"), { recursive: true })
  const realBase = await realpath(base)
  const root = join(realBase, "files")
  const home = join(realBase, "home")
  const statePath = join(realBase, "state.json")
  const paths = new Set(sources.map(({ path }) => path))

  const earlier = await takeState(statePath)
  // If a file was removed, auxiliary files made from it would still be read.
  const isReused = earlier?.setup === setup && earlier.copies.every(([path]) => paths.has(path))
  if (!isReused) await rm(root, REMOVE_OPTIONS)
  const copies = new Map(isReused ? earlier.copies : [])
  const made = new Map<string, z.infer<typeof MadeFile>>(isReused ? earlier.made : [])
  const modifiedAt = (path: string) => statSync(join(root, path), { throwIfNoEntry: false })?.mtimeMs

  for (const { path, revision, read } of sources) {
    signal.throwIfAborted()
    const copy = copies.get(path)
    // A source that the document has overwritten is copied again, but not an imported file that a tool has replaced.
    const isIntact = made.has(path) || copy?.modifiedAt === modifiedAt(path)
    if (copy?.revision === revision && isIntact) continue
    await mkdir(join(root, read ? dirname(path) : path), { recursive: true })
    if (read) await writeFile(join(root, path), read())
    copies.set(path, { revision, modifiedAt: modifiedAt(path) })
    made.delete(path)
  }

  return {
    root,
    home,
    isReused,
    /** Whether the auxiliary files are those of a document without errors. */
    isFlawless: isReused && !earlier.hadErrors,
    made,
    isSource: (path: string) => paths.has(path),
    list: () => filesIn(root),
    text: (path: string) => readFile(join(root, path), "utf8"),
    remove: (path: string) => rm(join(root, path), { force: true }),

    async digest(files: readonly string[], extraInput = "") {
      const hash = createHash("sha256").update(extraInput)
      for (const path of files) {
        hash.update(`\0${path}\0`)
        for await (const chunk of createReadStream(join(root, path))) hash.update(chunk)
      }
      return hash.digest("hex")
    },

    /** Returns a function that puts these files back, and removes those that it gets and that are new. */
    async backUp(files: readonly string[]) {
      const contents = new Map<string, Buffer>()
      for (const path of files) contents.set(path, await readFile(join(root, path)))
      return async (currentFiles: readonly string[]) => {
        for (const path of currentFiles) if (!contents.has(path)) await rm(join(root, path), { force: true })
        for (const [path, content] of contents) await writeFile(join(root, path), content)
      }
    },

    async size() {
      const sizeOf = (path: string) => statSync(join(root, path), { throwIfNoEntry: false })?.size ?? 0
      return (await filesIn(root)).reduce((sum, path) => sum + sizeOf(path), 0)
    },

    keep: (hadErrors: boolean) =>
      writeFile(
        statePath,
        JSON.stringify({ setup, hadErrors, copies: [...copies], made: [...made] } satisfies z.infer<typeof State>)
      )
  }
}

async function takeState(path: string) {
  if (!existsSync(path)) return undefined
  const text = await readFile(path, "utf8")
  await rm(path)
  return z.safeParse(State, parseJson(text)).data
}

/** Regular files only: a symbolic link could lead out of the folder. */
async function filesIn(root: string) {
  const entries = await readdir(root, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(root, join(parentPath, name)).replaceAll(sep, "/").normalize("NFC"))
    .sort()
}
