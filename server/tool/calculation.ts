// Finds scripts that only calculate. "Always" for one of them needs no new question when another script changes that it
// surely doesn't run. What isn't understood could run anything.

import { readdir, readFile } from "node:fs/promises"
import { basename, dirname, extname, resolve } from "node:path"

interface Language {
  /** The statements that load libraries, with their names. */
  readonly loading: RegExp
  /** A word of every such statement, also of those that aren't understood. */
  readonly loadingWord: RegExp
  /** They start no programs, and run no files that a script doesn't name. */
  readonly libraries: ReadonlySet<string>
  /** Starts programs, or runs a text as code. */
  readonly runsCode: RegExp
  /** Whether a library might load the file, because it looks for a module of that name. */
  readonly mayFind: (path: string) => boolean
}

const python: Language = {
  // The names that would hide a use of `os` are left out.
  loading: /^[ \t]*(?:import (?!.*\bos as )([\w., \t]+)|from (?!os import)([\w.]+) import [^;\n]+)(?:#.*)?$/gm,
  loadingWord: /import/g,
  libraries: wordsOf(`argparse collections copy csv dataclasses datetime decimal enum functools glob io itertools json
    math matplotlib numpy openpyxl operator os pandas pathlib random re scipy seaborn shutil sklearn statistics
    statsmodels string sys textwrap time tqdm typing warnings`),
  runsCode: new RegExp(
    [
      String.raw`(?<![\w.])(exec|eval|compile|breakpoint)\b`,
      String.raw`\bos\b(?!\.(path|sep|makedirs|mkdir|listdir|getcwd|environ|remove|rename)\b)`,
      // Libraries hold the modules that they have loaded themselves, mostly under names such as "_os".
      String.raw`(?<!\bself)\._|__(?!(name|file|main|init)__)\w+__|\bsubprocess\b`,
      String.raw`\bsys\b(?!\.(argv|exit|path|platform|std(in|out|err)|version|version_info)\b)`,
      String.raw`\b(getattr|vars|globals|locals|attrgetter|methodcaller)\b`
    ].join("|")
  ),
  // None looks for a name with Chinese letters, a hyphen or a digit in front.
  mayFind: (path) => /\.py$/i.test(path) && /^[a-z_]\w*$/i.test(basename(path, extname(path)))
}

const r: Language = {
  loading: /\b(?:library|require)\(["']?([\w.]+)["']?(?:,[^()]*)?\)|([\w.]+):::?/g,
  loadingWord: /\b(?:library|require\w*|\w+Namespace)\b|::/g,
  libraries:
    wordsOf(`broom car corrplot cowplot dplyr emmeans forcats foreign ggplot2 ggpubr graphics grid gridExtra haven
    janitor lavaan lme4 lmerTest lubridate MASS mgcv nlme openxlsx patchwork pheatmap psych purrr RColorBrewer readr
    readxl scales showtext stats stringr survival tibble tidyr tidyverse vegan viridis writexl`),
  // `data(a)` also runs a file "data/a.R".
  runsCode:
    /(?<![\w.])((sys\.)?source|system2?|shell(\.exec)?|pipe|eval\w*|exec|parse|str2(lang|expression)|browseURL|dyn\.load|Sweave|dget|demo|example|data(?=\s*\())(?![\w.])/,
  mayFind: () => false
}

function wordsOf(text: string): ReadonlySet<string> {
  return new Set(text.split(/\s+/))
}

const scriptCall = /^(python3?|Rscript) (?!-)([^\s*?["']+)/
const otherScript = /\.(py|r|[rq]md|ipynb|jl|m|do|ado|sas|sps|sh|lua|pl)$/i

/** Leaves out the files that the script of a command surely doesn't run. */
export async function leaveOutForeign(command: string, names: readonly string[], directory: string) {
  const [, program, name] = scriptCall.exec(command) ?? []
  if (name === undefined) return names
  const language = program === "Rscript" ? r : python
  const script = resolve(directory, name)
  const isForeign = (path: string) => otherScript.test(path) && !language.mayFind(path) && !isSameName(path, script)
  const canLeaveOut = names.some(isForeign) && (await onlyCalculates(script, language))
  return canLeaveOut ? names.filter((path) => !isForeign(path)) : names
}

/** Some file systems ignore case and the form of letters. */
const isSameName = (one: string, other: string) => toKey(one) === toKey(other)
const toKey = (path: string) => basename(path).normalize("NFKC").toLowerCase()

async function onlyCalculates(script: string, { loading, loadingWord, libraries, runsCode }: Language) {
  const text = await readFile(script, "utf8").catch(() => undefined)
  if (text === undefined || runsCode.test(text.replace(loading, ""))) return false
  const found = [...text.matchAll(loading)]
  if (found.length !== [...text.matchAll(loadingWord)].length) return false
  const names = found.flatMap(([, list, name = list!]) => name.split(",").map((one) => one.trim().split(/[.\s]/)[0]!))
  if (!names.every((name) => libraries.has(name))) return false
  // In Python, a file beside the script takes the place of a library.
  const siblings = await readdir(dirname(script))
  return !siblings.some((sibling) => names.includes(sibling.split(".")[0]!))
}
