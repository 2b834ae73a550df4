// Tells from a file's name how it can be shown.

export type ArtifactKind = keyof typeof extensionsByKind | "code" | "text"

export function artifactKind(path: string): ArtifactKind | undefined {
  const extension = extensionOf(path)
  const kind = kinds.get(extension)
  if (kind) return kind
  if (languages.has(extension)) return "code"
  return ["txt", "log", "conf", "env", "rst"].includes(extension) ? "text" : undefined
}

/** The highlighter's name for the language of a source file. */
export const artifactCodeLanguage = (path: string) => languages.get(extensionOf(path))

export function artifactMime(path: string, fallback?: string) {
  const extension = extensionOf(path)
  return mediaTypes.get(extension) ?? (fallback || `image/${extension}`)
}

/** Returns the extension in lower case, or the whole name of a file without a dot: makefile. */
export const extensionOf = (path: string) =>
  path.slice(Math.max(path.lastIndexOf("."), path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1).toLowerCase()

const extensionsByKind = {
  markdown: "md markdown mdown",
  json: "json jsonc jsonl ndjson",
  html: "html htm",
  word: "doc docx docm dot dotx dotm wps wpt rtf",
  presentation: "ppt pptx pptm potx pps ppsx dps",
  spreadsheet: "xlsx xls csv tsv xlsm xlsb xltx et ods",
  image: "png jpg jpeg gif webp avif bmp ico svg",
  pdf: "pdf",
  tiff: "tif tiff",
  audio: "mp3 wav ogg oga flac m4a aac opus",
  video: "mp4 webm ogv mov m4v",
  archive: "zip jar",
  document: "odt odp epub"
}

const kinds = byExtension(extensionsByKind)

const languages = byExtension({
  latex: "tex ltx sty cls",
  bibtex: "bib",
  typst: "typ",
  python: "py pyi pyw",
  r: "r",
  julia: "jl",
  matlab: "m",
  stata: "do ado",
  sas: "sas",
  "fortran-free-form": "f90 f95 f03",
  sql: "sql",
  javascript: "js mjs cjs",
  jsx: "jsx",
  typescript: "ts mts cts",
  tsx: "tsx",
  vue: "vue",
  svelte: "svelte",
  css: "css",
  scss: "scss",
  less: "less",
  c: "c h",
  cpp: "cpp cc cxx hpp hh cu",
  csharp: "cs",
  go: "go",
  rust: "rs",
  java: "java",
  kotlin: "kt kts",
  scala: "scala",
  swift: "swift",
  dart: "dart",
  ruby: "rb",
  php: "php",
  perl: "pl pm",
  lua: "lua",
  haskell: "hs",
  lean: "lean",
  shellscript: "sh bash zsh",
  powershell: "ps1 psm1",
  bat: "bat cmd",
  yaml: "yaml yml",
  toml: "toml",
  ini: "ini",
  xml: "xml csl",
  diff: "diff patch",
  docker: "dockerfile",
  make: "makefile mk",
  cmake: "cmake"
})

const mediaTypes = byExtension({
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
  "audio/ogg": "ogg oga opus",
  "audio/flac": "flac",
  "audio/mp4": "m4a",
  "audio/aac": "aac",
  "video/mp4": "mp4 m4v",
  "video/quicktime": "mov",
  "video/webm": "webm",
  "video/ogg": "ogv",
  "image/svg+xml": "svg",
  "image/jpeg": "jpg jpeg",
  "image/x-icon": "ico",
  "application/pdf": "pdf"
})

function byExtension<Name extends string>(table: Record<Name, string>) {
  const names = new Map<string, Name>()
  for (const name in table) for (const extension of table[name].split(" ")) names.set(extension, name)
  return names
}
