// The LaTeX commands that refer to a file.

export type ReferenceKind = "tex" | "bib" | "cls" | "sty" | "bst" | "graphic" | "file"

interface CommandRule {
  kind: ReferenceKind
  /** Whether a missing file is an error. Classes, packages and styles usually come with TeX. */
  required: boolean
  /** Whether the argument is a comma-separated list. */
  multiple?: true
  /** A pattern for the file's name, if the argument is only a part of it. The argument replaces the "*". */
  name?: string
}

export const INPUT: CommandRule = { kind: "tex", required: true }
const GRAPHIC: CommandRule = { kind: "graphic", required: true }
const FILE: CommandRule = { kind: "file", required: true }
const OPTIONAL_FILE: CommandRule = { kind: "file", required: false }
const CLASS: CommandRule = { kind: "cls", required: false }
const PACKAGES: CommandRule = { kind: "sty", required: false, multiple: true }

export const commands: Record<string, CommandRule> = {
  input: INPUT,
  include: INPUT,
  subfile: INPUT,
  subfileinclude: INPUT,
  includestandalone: INPUT,
  loadglsentries: INPUT,
  InputIfFileExists: { kind: "tex", required: false },
  "file_input:n": { kind: "tex", required: false },

  documentclass: CLASS,
  LoadClass: CLASS,
  LoadClassWithOptions: CLASS,
  usepackage: PACKAGES,
  RequirePackage: PACKAGES,
  RequirePackageWithOptions: PACKAGES,
  usetheme: { ...PACKAGES, name: "beamertheme*" },
  usecolortheme: { ...PACKAGES, name: "beamercolortheme*" },
  usefonttheme: { ...PACKAGES, name: "beamerfonttheme*" },
  useinnertheme: { ...PACKAGES, name: "beamerinnertheme*" },
  useoutertheme: { ...PACKAGES, name: "beameroutertheme*" },

  bibliography: { kind: "bib", required: true, multiple: true },
  addbibresource: { kind: "bib", required: true },
  bibliographystyle: { kind: "bst", required: false },
  RequireBibliographyStyle: { ...OPTIONAL_FILE, name: "*.bbx" },
  RequireCitationStyle: { ...OPTIONAL_FILE, name: "*.cbx" },

  graphicspath: OPTIONAL_FILE,
  includegraphics: GRAPHIC,
  includepdf: GRAPHIC,
  pgfimage: GRAPHIC,
  lstinputlisting: FILE,
  verbatiminput: FILE,
  VerbatimInput: FILE,
  csvautotabular: FILE,
  pgfplotstableread: OPTIONAL_FILE,
  pgfplotstabletypeset: OPTIONAL_FILE,

  /** `references.ts` reports the files of all font commands under this name. */
  setmainfont: OPTIONAL_FILE
}

/** Inputs, images and bibliographies that usually come from the TeX distribution. */
export const TEX_DISTRIBUTION_FILE =
  /^(glyphtounicode|pdfcolor|epsf|xy|xypic|insbox|binhex|random|example-(image|grid)[\w-]*|IEEE(abrv|full)|xampl|biblatex-examples)(\.\w+)?$|\.(fd|def|clo|ldf|sty|code\.tex)$/
