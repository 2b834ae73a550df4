// Finds out whether a command has written a file alone. No system tells who wrote a file, and the user may have saved it at
// the same time. So the command, or a program that it runs, must name the file, and nobody else can have been in it.

import type { Stats } from "node:fs"
import { readdir, readFile, stat } from "node:fs/promises"
import { basename, dirname, extname, resolve } from "node:path"
import { escapePattern } from "#common/escape-pattern.ts"
import { isPdf } from "#server/project/git/diff.ts"
import { isMedia } from "#server/project/git/storage/refresh.ts"
import { readableText } from "#server/runtime/file/encoding.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

/** Whether a command names a file. Takes the name without its folder. */
export type NameCheck = (name: string) => boolean

const programExtensions = "bat|cmd|do|ipynb|jl|js|m|mjs|pl|ps1|py|qmd|r|rb|rmd|sas|sh|sps|sql|ts"
/** Programs, and the lists from which they take names. */
const sourcePattern = new RegExp(`\\.(${programExtensions}|csv|json|tsv)$`, "i")
/** Limits for all of them together, since the server does nothing else while it searches them. */
const maxSourceBytes = 1_000_000
const maxSources = 200

/** Takes the arguments of a call as JSON, and the folder in which it ran. */
export const readNames = async (directory: string, input: string) =>
  makeNameCheck((await readSources(directory, input)).join("\n"))

/** Returns the texts in the arguments, and those of the programs and lists that are named there or in one another. */
async function readSources(directory: string, input: string) {
  const texts: string[] = []
  JSON.parse(input || "{}", (_, value) => void (typeof value === "string" && texts.push(value)))
  // The call may run in another folder or change to it. In that case, an argument or a "cd" names the folder.
  const folders = new Set([directory])
  for (const text of texts) {
    const [, folder = text] = /\bcd\s+["']?([^\s"';&|]+)/.exec(text) ?? []
    if (!/\s/.test(folder)) folders.add(resolve(directory, folder))
  }
  const seen = new Set<string>()
  let room = maxSourceBytes
  for (const text of texts) {
    const words = text.match(/(?<=")[^"\n]+(?=")|(?<=')[^'\n]+(?=')|[^\s"'`;|&<>()=,]+/g) ?? []
    const modules = Array.from(text.matchAll(/^[ \t]*(?:from|import)[ \t]+([\p{L}\p{N}_.]+)/gmu), ([, name]) => name!)
    const names = [...words, ...modules.map((name) => `${name.replaceAll(".", "/")}.py`)]
    for (const name of new Set(names.filter((one) => sourcePattern.test(one)))) {
      for (const path of Array.from(folders, (folder) => resolve(folder, name))) {
        // Nothing is read from other places, which may be on another computer.
        if (seen.has(path) || !(contains(directory, path) || contains(Path.tmp, path))) continue
        if (seen.size === maxSources) return texts
        seen.add(path)
        const source = await readSource(path, room)
        if (source === undefined) continue
        room -= source.length
        folders.add(dirname(path))
        texts.push(readableText(source))
      }
    }
  }
  return texts
}

async function readSource(path: string, maxBytes: number) {
  try {
    const stats = await stat(path)
    return stats.isFile() && stats.size <= maxBytes ? await readFile(path) : undefined
  } catch {
    return undefined
  }
}

/** What a program inserts into a name: `图$n.png`, `图{n}.png`, `图%02d.png`, `"图" + str(n) + ".png"`. */
const insertion =
  /\$\{[^}\n]{0,99}\}|\$\w+|\{[^{}\n]{0,99}\}|%[\d.]*[a-z]|%%?\w+%?|["'] ?[+,&.] ?[^"'\n]{1,99}? ?[+,&.] ?["']/g
const maxInsertions = 3

function makeNameCheck(text: string): NameCheck {
  const isWord = (name: string) =>
    text.includes(name) && new RegExp(`(?<![\\p{L}\\p{N}_-])${escapePattern(name)}(?![\\p{L}\\p{N}_-])`, "u").test(text)
  const templates = new Set(
    text
      .replace(insertion, "\0")
      .split(/[\s"'`/\\=<>|;:()]+/)
      .filter((word) => word.includes("\0") && extname(word) !== "")
  )
  const extensions = new Set<string>()
  const patterns = [...templates].flatMap((template) => {
    const parts = template.split(/\0+/)
    if (parts.length > maxInsertions + 1) return []
    const ownText = parts.join("").slice(0, -extname(template).length)
    if (ownText === "") extensions.add(extname(template))
    // With so little text of its own, a name such as "a$x.md" could be any. Only a number can be inserted into it.
    const inserted = Buffer.byteLength(ownText) < 4 ? "\\d{1,4}" : ".+"
    return new RegExp(`^${parts.map(escapePattern).join(inserted)}$`)
  })
  return (name) => {
    const extension = extname(name)
    const stem = basename(name, extension)
    // Programs that are told "图1" draw "图1.png". But a PDF with the name of a search term may be a paper of the user's.
    const isNamedByStem = extensions.has(extension) || (isPicture(name) && !isPdf(name) && Buffer.byteLength(stem) > 2)
    return patterns.some((pattern) => pattern.test(name)) || isWord(name) || (isNamedByStem && isWord(stem))
  }
}

const programPattern = new RegExp(`[^\\s"'\`\\\\/;|&<>()=]+\\.(${programExtensions})\\b`, "gi")

/** Returns the names of the programs in the arguments of a call. */
export const programsIn = (input: string): readonly string[] => input.match(programPattern) ?? []

/** A long paper needs some seconds from the end of the log to that of the PDF. Nobody can edit it so soon. */
const typesettingMs = 5000

/** Whether the file is a PDF that TeX has written, and nobody has saved since. Its log is beside it, and as new. */
export async function isCompiled(file: string, { mtimeMs }: Stats) {
  if (!isPdf(file)) return false
  const log = await stat(file.replace(/pdf$/i, "log")).catch(() => undefined)
  return log !== undefined && Math.abs(log.mtimeMs - mtimeMs) < typesettingMs
}

interface WrittenFile {
  /** The folder in which tools run. */
  readonly directory: string
  readonly file: string
  readonly stats: Stats
  readonly isNew: boolean
  /** Whether only the program that runs again had written the file before. */
  readonly isRewritten: boolean
}

/** Programs need little longer than this to write a small file. Nobody can edit it so soon. */
const writingMs = 100
const writtenBytesPerMs = 10_000

/**
 * Whether nobody else can have saved a file that a command names. Many commands only read what they name, and meanwhile
 * the user may save an older file, such as a PDF with her notes.
 */
export async function isWrittenAlone({ directory, file, stats, isNew, isRewritten }: WrittenFile) {
  // Nobody draws the very picture at the same time.
  if (isPicture(file)) return isNew || isRewritten
  const writtenForMs = stats.ctimeMs - stats.birthtimeMs
  const isQuick = writtenForMs <= writingMs + stats.size / writtenBytesPerMs
  const isFirstVersion = isNew && isQuick && (!isProse(file) || (await hasCreationTimes(directory, dirname(file))))
  return (isFirstVersion || (isRewritten && !isProse(file))) && !(await isOpenInEditor(file))
}

/**
 * Some drives don't store when a file was created, and name the time of its last change. Then the folders, which change
 * with each new file, seem to be as new.
 */
async function hasCreationTimes(...folders: readonly string[]) {
  const found = await Promise.all(folders.map((folder) => stat(folder).catch(() => undefined)))
  return found.some((stats) => stats !== undefined && stats.birthtimeMs < stats.mtimeMs)
}

const isPicture = (file: string) => isMedia(file) || isPdf(file) || /\.svg$/i.test(file)

/** Whether people write such files in editors that don't lock them. */
const isProse = (file: string) => !/\.(csv|docx|json|od[pst]|pptx|tsv|xlsx)$/i.test(file)

/** Whether the lock of an editor is beside the file: that of Word, WPS, LibreOffice, Vim or Emacs. */
async function isOpenInEditor(file: string) {
  const name = basename(file)
  const locks = new Set([
    `~$${name}`,
    `~$${name.slice(2)}`,
    `.~${name}`,
    `.~lock.${name}#`,
    `.${name}.swp`,
    `.#${name}`
  ])
  const entries = await readdir(dirname(file)).catch(() => [])
  return entries.some((entry) => locks.has(entry))
}

export const isEditorLock = (file: string) => /^(~\$|\.~|\.#|\..+\.sw[a-p]$)/.test(basename(file))
