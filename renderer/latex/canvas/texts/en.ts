/**
 * Holds the English wording of the LaTeX canvas under flat keys and adds those keys to the Texts
 * interface through declaration merging. The "as const" keeps each value as a literal type, so a
 * placeholder such as {{files}} stays visible to the type system. The two Chinese tables are
 * checked against this object's type, so change them together with the keys here.
 */
const texts = {
  "quorvel.latex.resizeSplit": "Resize source and PDF",
  "quorvel.latex.opening": "Opening…",
  "quorvel.latex.chooseFile": "Choose a file from the list, or create one",
  "quorvel.latex.assetReadonly": "This file is no text and can’t be edited here",
  "quorvel.latex.otherEncoding": "This file is not in UTF-8. Save it as UTF-8 and upload it again to edit it here",
  "quorvel.latex.assetNoPreview": "No preview for this file",
  "quorvel.latex.noPdf": "No PDF yet",
  "quorvel.latex.missingFromPdf": "Missing files: {{files}}",
  "quorvel.latex.missingFromFont": "Missing from the font: {{characters}}",
  "quorvel.latex.undefinedReferences": "References not found: {{keys}}",
  "quorvel.latex.syncLocating": "Finding the source…",
  "quorvel.latex.syncFailed": "Couldn’t find the source. Please try again.",
  "quorvel.latex.syncNotFound": "No line of the source belongs to this spot.",
  "quorvel.latex.syncBbl": "The references are generated. Edit them in the .bib file.",
  "quorvel.latex.syncToc": "The contents are generated. Edit the headings in the text.",
  "quorvel.latex.syncMissingFile": "This comes from {{path}}, which is not in the project.",
  "quorvel.latex.syncPdfLocating": "Finding the place in the PDF…",
  "quorvel.latex.syncPdfNeedCompile": "There is no PDF yet. Compile first.",
  "quorvel.latex.syncPdfFailed": "Couldn’t find the place in the PDF. Please try again.",
  "quorvel.latex.syncPdfNotFound": "Nothing in the PDF belongs to this line."
} as const
export default texts

/**
 * The merge is type-only and adds nothing at run time. An interface can extend this object type
 * because its keys are statically known.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
