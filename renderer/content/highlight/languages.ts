// The grammars that we ship. The build replaces "shiki/langs", which has several hundred, with this file.

import type { LanguageInput } from "shiki/core"
import { extensionOf, languageOfExtension } from "#common/file-name/file-type.ts"

/** Keyed by the names that the diff view uses. */
export const bundledLanguages: Record<string, LanguageInput> = {
  // Each entry is a function, so building this table loads no grammar; a module is imported only
  // when its entry is called.
  bat: () => import("shiki/langs/bat.mjs"),
  bibtex: () => import("shiki/langs/bibtex.mjs"),
  c: () => import("shiki/langs/c.mjs"),
  cmake: () => import("shiki/langs/cmake.mjs"),
  cpp: () => import("shiki/langs/cpp.mjs"),
  csharp: () => import("shiki/langs/csharp.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  csv: () => import("shiki/langs/csv.mjs"),
  dart: () => import("shiki/langs/dart.mjs"),
  diff: () => import("shiki/langs/diff.mjs"),
  docker: () => import("shiki/langs/docker.mjs"),
  "fortran-free-form": () => import("shiki/langs/fortran-free-form.mjs"),
  gnuplot: () => import("shiki/langs/gnuplot.mjs"),
  go: () => import("shiki/langs/go.mjs"),
  haskell: () => import("shiki/langs/haskell.mjs"),
  html: () => import("shiki/langs/html.mjs"),
  ini: () => import("shiki/langs/ini.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  javascript: () => import("shiki/langs/javascript.mjs"),
  // Notebooks and JSON Lines end here too, because the aliases map "ipynb" and "jsonl" to this
  // key.
  json: () => import("shiki/langs/json.mjs"),
  jsonc: () => import("shiki/langs/jsonc.mjs"),
  jsx: () => import("shiki/langs/jsx.mjs"),
  julia: () => import("shiki/langs/julia.mjs"),
  kotlin: () => import("shiki/langs/kotlin.mjs"),
  latex: () => import("shiki/langs/latex.mjs"),
  lean: () => import("shiki/langs/lean.mjs"),
  less: () => import("shiki/langs/less.mjs"),
  lua: () => import("shiki/langs/lua.mjs"),
  make: () => import("shiki/langs/make.mjs"),
  markdown: () => import("shiki/langs/markdown.mjs"),
  matlab: () => import("shiki/langs/matlab.mjs"),
  mermaid: () => import("shiki/langs/mermaid.mjs"),
  perl: () => import("shiki/langs/perl.mjs"),
  php: () => import("shiki/langs/php.mjs"),
  powershell: () => import("shiki/langs/powershell.mjs"),
  python: () => import("shiki/langs/python.mjs"),
  r: () => import("shiki/langs/r.mjs"),
  ruby: () => import("shiki/langs/ruby.mjs"),
  rust: () => import("shiki/langs/rust.mjs"),
  sas: () => import("shiki/langs/sas.mjs"),
  scala: () => import("shiki/langs/scala.mjs"),
  scss: () => import("shiki/langs/scss.mjs"),
  shellscript: () => import("shiki/langs/shellscript.mjs"),
  // Reached by the fence word "console", while "shell" leads to shellscript above.
  shellsession: () => import("shiki/langs/shellsession.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  stata: () => import("shiki/langs/stata.mjs"),
  svelte: () => import("shiki/langs/svelte.mjs"),
  swift: () => import("shiki/langs/swift.mjs"),
  toml: () => import("shiki/langs/toml.mjs"),
  tsx: () => import("shiki/langs/tsx.mjs"),
  typescript: () => import("shiki/langs/typescript.mjs"),
  typst: () => import("shiki/langs/typst.mjs"),
  vue: () => import("shiki/langs/vue.mjs"),
  wolfram: () => import("shiki/langs/wolfram.mjs"),
  xml: () => import("shiki/langs/xml.mjs"),
  yaml: () => import("shiki/langs/yaml.mjs")
}

/** Returns the grammar for the word after a code fence or for a file extension. "text" has no colors. */
export function languageNamed(name: string) {
  // The first match wins: an alias, then the language of the extension, then the name itself. So
  // "c++" becomes "cpp" at once, and a name that neither lookup knows goes on unchanged. The alias
  // lookup is exact, so "C++" does not match "c++".
  const language = aliases.get(name) ?? languageOfExtension(name) ?? name
  // Only own keys count. A fence word such as "constructor" is inherited by every plain object,
  // and would pass a check with "in" although no grammar belongs to it.
  return Object.hasOwn(bundledLanguages, language) ? language : "text"
}

/**
 * Goes through the same lookup as a code fence, so a file whose extension has no grammar also ends
 * as "text".
 */
export const languageOfFile = (path: string) => languageNamed(extensionOf(path))

/**
 * Each value must be a key of bundledLanguages, because the result is not looked up here again; a
 * mistyped one would silently give "text". The map is declared below its user, which works because
 * languageNamed reads it only when called. A call while this module is still being evaluated would
 * throw.
 */
const aliases = new Map([
  ["c#", "csharp"],
  ["c++", "cpp"],
  ["console", "shellsession"],
  ["fortran", "fortran-free-form"],
  ["htm", "html"],
  ["ipynb", "json"],
  ["jsonl", "json"],
  ["mathematica", "wolfram"],
  ["md", "markdown"],
  ["qmd", "markdown"],
  ["rmd", "markdown"],
  ["shell", "shellscript"],
  ["svg", "xml"]
])
