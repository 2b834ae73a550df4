// Finds out for which values a loop runs, so that its commands can be judged like any others.

import { posix } from "node:path"
import { Shell } from "#server/project/shell/shell.ts"
import { expandWildcard } from "#server/tool/shell/reading.ts"
import { loopStart } from "#server/tool/shell/rewriting.ts"

interface Loop {
  /** The name of its variable. */
  readonly name: string
  readonly values: readonly string[]
}

const maxValues = 200

const firstLoop = new RegExp(String.raw`^\s*${loopStart}`, "u")

/** Returns the loop with which a line begins. For a later one, `cd` could have changed where its files are. */
export async function findLoop(line: string, shell: string, cwd: string): Promise<Loop | undefined> {
  const [, name, list] = firstLoop.exec(line) ?? []
  if (name === undefined || list === undefined) return undefined
  const values: string[] = []
  for (const word of list.split(/[ \t]+/)) {
    for (const one of expandBraces(word, shell)) {
      const found = await findFiles(one, cwd)
      if (found === undefined) return undefined
      values.push(...found)
      // In some shells, "?" stands for a byte, and doesn't match "密".
      if (found.length === 0 || one.includes("?")) values.push(one)
    }
    if (values.length > maxValues) return undefined
  }
  return { name, values }
}

/** Returns the names that the shell puts in the place of a word, such as "./a.tex" for "./*.tex". */
async function findFiles(word: string, cwd: string) {
  if (!/[*?]/.test(word)) return []
  const [, start = "", pattern = "", end = ""] = /^((?:\.\/)?)(.*?)(\/?)$/s.exec(word) ?? []
  if (posix.normalize(pattern) !== pattern) return undefined
  const matches = await expandWildcard(pattern, [cwd])
  return matches?.flat().map(({ name }) => start + name + end)
}

/** Returns the words for which "{a,b}.tex" or "{1..3}" stands. */
function expandBraces(word: string, shell: string): readonly string[] {
  const [, before, list = "", after] = /^(.*)\{(.*)\}(.*)$/.exec(word) ?? []
  if (before === undefined) return [word]
  const [, first, last] = /^(\d+)\.\.(\d+)$/.exec(list) ?? []
  const ways = first === undefined || last === undefined ? list.split(",") : numbersBetween(first, last)
  const words = ways.map((way) => before + way + after)
  return /^(bash|zsh)$/.test(Shell.name(shell)) ? words : [word, ...words]
}

/** If one of them begins with a zero, all numbers get the same length. */
function numbersBetween(first: string, last: string) {
  const start = Number(first)
  const distance = Number(last) - start
  const length = [first, last].some((number) => /^0\d/.test(number)) ? Math.max(first.length, last.length) : 1
  return Array.from({ length: Math.abs(distance) + 1 }, (_, index) =>
    String(start + Math.sign(distance) * index).padStart(length, "0")
  )
}
