// Explains each cause that a log can show. The lines of "steps" become a numbered list.

const texts = {
  "quorvel.diagnosis.engine.title": "The document needs XeLaTeX",
  "quorvel.diagnosis.engine.detail": "A package or template here doesn’t run under the chosen engine.",
  "quorvel.diagnosis.engine.steps": "Under “Compile options”, switch the engine to XeLaTeX.\nCompile again.",
  "quorvel.diagnosis.program.title": "Documents can’t run programs",
  "quorvel.diagnosis.program.detail":
    "Packages such as minted need another program. A document may come from someone else, so it can’t run any here.",
  "quorvel.diagnosis.program.steps":
    "For code, use the listings package, and lstlisting in place of the minted environment.\nMake drawings elsewhere, and include them as PDF files.\nTo keep minted, compile once with its option finalizecache where it works, upload the _minted folder that this creates, and change the option to frozencache.",
  "quorvel.diagnosis.package.title": "A package or class is missing",
  "quorvel.diagnosis.package.detail": "The file is neither in the project nor in the TeX installation.",
  "quorvel.diagnosis.package.steps":
    "Check the name in \\usepackage or \\documentclass.\nIf it came with a template, upload it beside the main file.\nOtherwise install it with TeX’s package manager.",
  "quorvel.diagnosis.font.title": "A font is missing",
  "quorvel.diagnosis.font.detail": "The computer that compiles lacks a font that the document or its template names.",
  "quorvel.diagnosis.font.steps":
    "Install the font, or upload its file to the project and name it by its file name.\nA Chinese document can use TeX’s own fonts: \\documentclass[fontset=fandol]{ctexart}.",
  "quorvel.diagnosis.image.title": "A figure can’t be read",
  "quorvel.diagnosis.image.detail": "The file is missing, or the engine doesn’t know its format.",
  "quorvel.diagnosis.image.steps":
    "Check that it is uploaded, and that the path matches, capitals included.\nConvert other formats to PDF, PNG or JPEG.",
  "quorvel.diagnosis.file.title": "An included file is missing",
  "quorvel.diagnosis.file.detail": "The project doesn’t have it. It may have been renamed or moved.",
  "quorvel.diagnosis.file.steps":
    "Check the path in \\input or \\include, and its case. It starts from the main file’s folder.\nIf the file isn’t there, upload it.",
  "quorvel.diagnosis.math.title": "Math outside a formula",
  "quorvel.diagnosis.math.detail": "A symbol such as _ or ^ stands in plain text, or a formula isn’t closed.",
  "quorvel.diagnosis.math.steps":
    "Put the formula between two $ signs, with no empty line inside.\nWrite an underscore in text as \\_.",
  "quorvel.diagnosis.environment.title": "Something isn’t closed",
  "quorvel.diagnosis.environment.detail": "A \\begin lacks its \\end, or an argument runs on.",
  "quorvel.diagnosis.environment.steps":
    "Check that each \\begin has an \\end of the same name.\nClose inner environments and braces before outer ones.",
  "quorvel.diagnosis.undefinedEnvironment.title": "Unknown environment",
  "quorvel.diagnosis.undefinedEnvironment.detail": "Its name is misspelt, or its package isn’t loaded.",
  "quorvel.diagnosis.undefinedEnvironment.steps":
    "Check the spelling.\nLoad its package in the preamble, such as amsmath for align. Declare theorems with \\newtheorem.",
  "quorvel.diagnosis.duplicate.title": "A command is defined twice",
  "quorvel.diagnosis.duplicate.detail": "The template or a package already has a command of this name.",
  "quorvel.diagnosis.duplicate.steps":
    "Give your command another name, or use \\renewcommand to replace the old one.\nIf two packages clash, remove one.",
  "quorvel.diagnosis.preamble.title": "A command belongs in the preamble",
  "quorvel.diagnosis.preamble.detail": "Commands such as \\usepackage don’t work after \\begin{document}.",
  "quorvel.diagnosis.preamble.steps":
    "Move it before \\begin{document} in the main file.\nRemove \\documentclass and \\begin{document} from included files.",
  "quorvel.diagnosis.unicode.title": "A character can’t be typeset",
  "quorvel.diagnosis.unicode.detail": "The engine doesn’t know a character, or a file isn’t in UTF-8.",
  "quorvel.diagnosis.unicode.steps":
    "For Chinese, use XeLaTeX and load ctex.\nOtherwise replace the character; full-width punctuation is easy to miss.\nSave the file as UTF-8.",
  "quorvel.diagnosis.alignment.title": "A misplaced &",
  "quorvel.diagnosis.alignment.detail": "An & stands outside a table, or a row has too many columns.",
  "quorvel.diagnosis.alignment.steps":
    "Write & as \\& in text and in the bibliography.\nCount the columns, and end each row with \\\\.",
  "quorvel.diagnosis.brace.title": "A brace isn’t closed",
  "quorvel.diagnosis.brace.detail": "TeX looked for the end of an argument and found none.",
  "quorvel.diagnosis.brace.steps":
    "Look for the missing } at the reported line or before it.\nWrite a percent sign as \\%, or it hides the rest of its line.",
  "quorvel.diagnosis.item.title": "A list lacks \\item",
  "quorvel.diagnosis.item.detail": "A list is empty, or has text before its first entry.",
  "quorvel.diagnosis.item.steps":
    "Begin each entry with \\item, and remove empty lists.\nIf it is the bibliography, cite at least one work.",
  "quorvel.diagnosis.bibliography.title": "The bibliography is missing",
  "quorvel.diagnosis.bibliography.detail":
    "The project doesn’t have this .bib file, so its citations are question marks.",
  "quorvel.diagnosis.bibliography.steps":
    "Check the name in \\bibliography or \\addbibresource, and its case.\nIf the file isn’t there, upload it.",
  "quorvel.diagnosis.reference.title": "Unresolved citations or references",
  "quorvel.diagnosis.reference.detail":
    "A key or the bibliography wasn’t found. This also happens when another error ends the compile early.",
  "quorvel.diagnosis.reference.steps":
    "Fix any other error first.\nCheck the keys in \\cite and \\ref, and that the .bib file is in the project.",
  "quorvel.diagnosis.timeout.title": "The compile took too long",
  "quorvel.diagnosis.timeout.detail": "A command may be calling itself, or the figures are very heavy.",
  "quorvel.diagnosis.timeout.steps":
    "Check the commands that you defined last.\nShrink large images, and include complex drawings as PDF files.",
  "quorvel.diagnosis.auxiliary.title": "Auxiliary files are out of date",
  "quorvel.diagnosis.auxiliary.detail": "Files left by biblatex don’t fit the present bibliography setup.",
  "quorvel.diagnosis.auxiliary.steps":
    "Delete uploaded .aux and .bcf files, and the .bbl if you have its .bib.\nUse either biblatex or BibTeX styles, then compile again.",
  "quorvel.diagnosis.command.title": "Unknown command",
  "quorvel.diagnosis.command.detail": "Its name is misspelt, or its package isn’t loaded.",
  "quorvel.diagnosis.command.steps":
    "Check the spelling, and leave a space between a command and the text after it.\nLoad its package in the preamble, or define it with \\newcommand."
} as const
export default texts

/**
 * Adds these keys to the same Texts interface that the editor's texts extend, so both sets share
 * one space of names. The prefix quorvel.diagnosis keeps them apart. As const makes each value a
 * literal type, so if two of the merged declarations gave one key different wordings, the compiler
 * would report a conflict. The declaration exists for the type checker only; the strings
 * themselves leave this module through the default export.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
