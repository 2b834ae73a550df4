// The LaTeX commands that name a file.

export type ReferenceKind = "tex" | "bib" | "cls" | "sty" | "bst" | "graphic" | "file"

interface CommandRule {
  kind: ReferenceKind
  /** Whether the file must be part of the source. Classes, packages and styles usually come with TeX. */
  required: boolean
  /** The argument is a list, separated by commas. */
  multiple?: true
  /** For a command whose argument is only a part of the file's name, which stands for the "*". */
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

  /** Stands for all commands that choose a font. */
  setmainfont: OPTIONAL_FILE
}

/** Inputs, pictures and bibliographies that documents commonly take from the TeX distribution. */
export const DISTRIBUTED =
  /^(glyphtounicode|pdfcolor|epsf|xy|xypic|insbox|binhex|random|example-(image|grid)[\w-]*|IEEE(abrv|full)|xampl|biblatex-examples)(\.\w+)?$|\.(fd|def|clo|ldf|sty|code\.tex)$/
