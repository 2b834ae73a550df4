// What the extension of a file's name says. All lists of extensions are taken from this table.

export interface FileType {
  /** Decides the icon. */
  readonly kind:
    | "Tex"
    | "Bibliography"
    | "BibtexStyle"
    | "Pdf"
    | "Word"
    | "Sheet"
    | "Deck"
    | "Image"
    | "Text"
    | "Data"
    | "Code"
    | "Audio"
    | "Video"
    | "Font"
    | "Zip"
  readonly mime?: string
  /** The reader for its text, if it isn't plain. */
  readonly reader?: "pdf" | "word" | "slides" | "sheets"
  /** How the pages show it. Without this, they know its reader or its language, or leave it to other programs. */
  readonly preview?:
    | "markdown"
    | "json"
    | "html"
    | "text"
    | "spreadsheet"
    | "image"
    | "tiff"
    | "audio"
    | "video"
    | "archive"
    | "document"
  /** The highlighter's name for its language. */
  readonly language?: string
  /**
   * What programs do with it unless a command says otherwise. "document": nothing, or they typeset it. "table": they read
   * it. "program": they run it or take settings from it. Undefined if that is uncertain: data can hold code too.
   */
  readonly use?: "document" | "table" | "program"
  /** Whether it is a ZIP archive, so that no plain text can have this name. */
  readonly isZip?: true
}

const OPEN_XML = "application/vnd.openxmlformats-officedocument"
const document = { use: "document" } as const
const table = { use: "table" } as const
const program = { use: "program" } as const
const word = { kind: "Word", reader: "word" } as const
const slides = { kind: "Deck", reader: "slides" } as const
const sheets = { kind: "Sheet", reader: "sheets" } as const
const image = { kind: "Image", preview: "image" } as const
const audio = { kind: "Audio", preview: "audio" } as const
const video = { kind: "Video", preview: "video" } as const

const rows: readonly (readonly [extensions: string, type: FileType])[] = [
  ["tex ltx sty cls bbl", { kind: "Tex", mime: "text/x-tex", language: "latex", ...document }],
  ["typ", { kind: "Code", language: "typst", ...document }],
  ["bib", { kind: "Bibliography", mime: "text/x-bibtex", language: "bibtex", ...document }],
  ["ris enw nbib", { kind: "Bibliography", ...document }],
  ["bst", { kind: "BibtexStyle", mime: "text/plain", ...document }],
  ["md markdown mdown", { kind: "Text", mime: "text/markdown", preview: "markdown", ...document }],
  ["txt log", { kind: "Text", mime: "text/plain", preview: "text", ...document }],
  ["rst", { kind: "Text", preview: "text" }],
  ["conf env", { kind: "Code", preview: "text" }],

  ["pdf", { kind: "Pdf", mime: "application/pdf", reader: "pdf", ...document }],
  ["caj", { kind: "Pdf", ...document }],
  // The files that may hold macros have no `use`.
  ["docx dotx", { ...word, mime: `${OPEN_XML}.wordprocessingml.document`, isZip: true, ...document }],
  ["docm dotm", { ...word, mime: `${OPEN_XML}.wordprocessingml.document`, isZip: true }],
  ["doc dot wps wpt", { ...word, mime: "application/msword", ...document }],
  ["rtf", { ...word, mime: "application/rtf", ...document }],
  ["odt", { kind: "Word", preview: "document", isZip: true, ...document }],
  ["pptx potx ppsx", { ...slides, mime: `${OPEN_XML}.presentationml.presentation`, isZip: true, ...document }],
  ["pptm", { ...slides, mime: `${OPEN_XML}.presentationml.presentation`, isZip: true }],
  ["ppt pps dps", { ...slides, mime: "application/vnd.ms-powerpoint", ...document }],
  ["odp", { kind: "Deck", preview: "document", isZip: true, ...document }],
  ["xlsx xltx", { ...sheets, mime: `${OPEN_XML}.spreadsheetml.sheet`, isZip: true, ...table }],
  ["xlsm", { ...sheets, mime: `${OPEN_XML}.spreadsheetml.sheet`, isZip: true }],
  ["xlsb", { ...sheets, mime: "application/vnd.ms-excel.sheet.binary.macroenabled.12", isZip: true }],
  ["xls et", { ...sheets, mime: "application/vnd.ms-excel", ...table }],
  ["ods", { ...sheets, mime: "application/vnd.oasis.opendocument.spreadsheet", isZip: true, ...table }],
  ["csv", { kind: "Sheet", mime: "text/csv", preview: "spreadsheet", ...table }],
  ["tsv", { kind: "Sheet", mime: "text/tab-separated-values", preview: "spreadsheet", ...table }],
  ["epub", { kind: "Pdf", preview: "document", isZip: true, ...document }],

  ["png", { ...image, mime: "image/png", ...document }],
  ["jpg jpeg", { ...image, mime: "image/jpeg", ...document }],
  ["gif", { ...image, mime: "image/gif", ...document }],
  ["webp", { ...image, mime: "image/webp", ...document }],
  ["avif", { ...image, mime: "image/avif", ...document }],
  ["bmp", { ...image, mime: "image/bmp", ...document }],
  ["ico", { ...image, mime: "image/x-icon", ...document }],
  ["svg", { ...image, mime: "image/svg+xml", ...document }],
  ["tif tiff", { kind: "Image", mime: "image/tiff", preview: "tiff", ...document }],
  ["heic", { kind: "Image", mime: "image/heic", ...document }],
  ["eps", { kind: "Image", mime: "application/postscript", ...document }],

  ["mp3", { ...audio, mime: "audio/mpeg" }],
  ["wav", { ...audio, mime: "audio/wav" }],
  ["ogg oga opus", { ...audio, mime: "audio/ogg" }],
  ["flac", { ...audio, mime: "audio/flac" }],
  ["m4a", { ...audio, mime: "audio/mp4" }],
  ["aac", { ...audio, mime: "audio/aac" }],
  ["mp4 m4v", { ...video, mime: "video/mp4" }],
  ["webm", { ...video, mime: "video/webm" }],
  ["ogv", { ...video, mime: "video/ogg" }],
  ["mov", { ...video, mime: "video/quicktime" }],
  ["mkv avi", { kind: "Video" }],

  ["json", { kind: "Data", mime: "application/json", preview: "json" }],
  ["jsonc jsonl ndjson", { kind: "Data", preview: "json" }],
  ["map", { kind: "Data", mime: "application/json" }],
  ["webmanifest", { kind: "Data", mime: "application/manifest+json" }],
  ["wasm", { kind: "Data", mime: "application/wasm" }],
  ["dta", { kind: "Data", ...table }],
  ["sav rds rdata mat sqlite db parquet", { kind: "Data" }],
  ["zip", { kind: "Zip", mime: "application/zip", preview: "archive", isZip: true }],
  ["jar", { kind: "Zip", preview: "archive", isZip: true }],
  ["tar gz tgz bz2 xz 7z rar", { kind: "Zip" }],
  ["woff", { kind: "Font", mime: "font/woff" }],
  ["woff2", { kind: "Font", mime: "font/woff2" }],
  ["ttf", { kind: "Font", mime: "font/ttf" }],
  ["otf", { kind: "Font", mime: "font/otf" }],

  ["html htm", { kind: "Code", mime: "text/html", preview: "html", ...document }],
  ["css", { kind: "Code", mime: "text/css", language: "css" }],
  ["scss", { kind: "Code", language: "scss" }],
  ["less", { kind: "Code", language: "less" }],
  ["xml", { kind: "Code", mime: "application/xml", language: "xml" }],
  ["csl", { kind: "Code", language: "xml" }],
  ["sql", { kind: "Code", language: "sql" }],
  ["diff patch", { kind: "Code", language: "diff" }],
  ["yaml yml", { kind: "Code", mime: "text/yaml", language: "yaml", ...program }],
  ["toml", { kind: "Code", language: "toml", ...program }],
  ["ini", { kind: "Code", language: "ini", ...program }],
  ["cfg", { kind: "Code", ...program }],

  ["ipynb rmd qmd sps f f77 f08", { kind: "Code", ...program }],
  ["js mjs", { kind: "Code", mime: "text/javascript", language: "javascript", ...program }],
  ...Object.entries({
    python: "py pyi pyw",
    r: "r",
    julia: "jl",
    matlab: "m",
    stata: "do ado",
    sas: "sas",
    "fortran-free-form": "f90 f95 f03",
    javascript: "cjs",
    jsx: "jsx",
    typescript: "ts mts cts",
    tsx: "tsx",
    vue: "vue",
    svelte: "svelte",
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
    shellscript: "sh bash zsh ksh",
    powershell: "ps1 psm1",
    bat: "bat cmd",
    docker: "dockerfile",
    make: "makefile mk",
    cmake: "cmake"
  }).map(([language, extensions]) => [extensions, { kind: "Code", language, ...program }] as const)
]

const types = new Map(rows.flatMap(([extensions, type]) => extensions.split(" ").map((name) => [name, type])))

/** Returns the extension in lower case, or the whole name of a file without a dot: makefile. */
export const extensionOf = (path: string) =>
  path.slice(Math.max(path.lastIndexOf("."), path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1).toLowerCase()

/** These have no extension. */
const wholeNames = ["makefile", "dockerfile"]

export function fileTypeOf(path: string) {
  const extension = extensionOf(path)
  const hasDot = path.at(-extension.length - 1) === "."
  return hasDot || wholeNames.includes(extension) ? types.get(extension) : undefined
}

/** Takes an extension in lower case, as it also stands at the beginning of a block of code. */
export const languageOfExtension = (extension: string) => types.get(extension)?.language

export const extensionsWhere = (isWanted: (type: FileType) => boolean): readonly string[] =>
  [...types].flatMap(([name, type]) => (isWanted(type) ? [name] : []))
