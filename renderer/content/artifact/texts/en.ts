const texts = {
  "quorvel.artifact.title": "File preview",
  "quorvel.artifact.preview": "Preview",
  "quorvel.artifact.source": "Source",
  "quorvel.artifact.zoomIn": "Zoom in",
  "quorvel.artifact.zoomOut": "Zoom out",
  "quorvel.artifact.previous": "Previous page",
  "quorvel.artifact.next": "Next page",
  "quorvel.artifact.loading": "Preparing the preview…",
  "quorvel.artifact.size": "This file is too large to preview. Open it in another application.",
  "quorvel.artifact.error": "Couldn’t preview this file. It may be damaged or in an unsupported format.",
  "quorvel.artifact.legacy":
    "This file in an old format can’t be read. Open it in an office program and save it as .docx, .xlsx or .pptx.",
  "quorvel.artifact.password": "This file has a password. Open it in another application.",
  "quorvel.artifact.archiveHint": "The number of entries and the first 1,000 names; nothing is extracted",
  "quorvel.artifact.documentHint": "A reading view; the layout differs from the original",
  "quorvel.artifact.textOnlyHint":
    "Of files in the old format only text and tables are shown. See pictures and layout in an office program.",
  "quorvel.artifact.mediaHint": "If it doesn’t play, open it in another player",
  "quorvel.artifact.eitherEncoding":
    "The encoding of this file is uncertain. It is shown as {{encoding}}, but could as well be {{other}}",
  "quorvel.artifact.uncertainEncoding":
    "The encoding of this file is uncertain. It is shown as {{encoding}}, which may be wrong",
  "quorvel.artifact.sheets": "Sheets",
  "quorvel.artifact.hidden": "Hidden in the file",
  "quorvel.artifact.emptySheet": "This sheet is empty",
  "quorvel.artifact.sheetCut": "Only the first {{rows}} rows and {{columns}} columns are shown"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
