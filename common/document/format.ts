// The formats whose text can be read, by the names of the files. Pages import this, so it must not need Node.

export type DocumentFormat = "pdf" | "word" | "slides" | "sheets"

const OPEN_XML = "application/vnd.openxmlformats-officedocument"

const FORMATS = new Map<string, { readonly format: DocumentFormat; readonly mime: string }>([
  ["pdf", { format: "pdf", mime: "application/pdf" }],
  ["docx", { format: "word", mime: `${OPEN_XML}.wordprocessingml.document` }],
  ["docm", { format: "word", mime: `${OPEN_XML}.wordprocessingml.document` }],
  ["dotm", { format: "word", mime: `${OPEN_XML}.wordprocessingml.document` }],
  ["dotx", { format: "word", mime: `${OPEN_XML}.wordprocessingml.document` }],
  ["doc", { format: "word", mime: "application/msword" }],
  ["dot", { format: "word", mime: "application/msword" }],
  ["wps", { format: "word", mime: "application/msword" }],
  ["wpt", { format: "word", mime: "application/msword" }],
  ["rtf", { format: "word", mime: "application/rtf" }],
  ["pptx", { format: "slides", mime: `${OPEN_XML}.presentationml.presentation` }],
  ["pptm", { format: "slides", mime: `${OPEN_XML}.presentationml.presentation` }],
  ["potx", { format: "slides", mime: `${OPEN_XML}.presentationml.presentation` }],
  ["ppsx", { format: "slides", mime: `${OPEN_XML}.presentationml.presentation` }],
  ["ppt", { format: "slides", mime: "application/vnd.ms-powerpoint" }],
  ["pps", { format: "slides", mime: "application/vnd.ms-powerpoint" }],
  ["dps", { format: "slides", mime: "application/vnd.ms-powerpoint" }],
  ["xlsx", { format: "sheets", mime: `${OPEN_XML}.spreadsheetml.sheet` }],
  ["xlsm", { format: "sheets", mime: `${OPEN_XML}.spreadsheetml.sheet` }],
  ["xltx", { format: "sheets", mime: `${OPEN_XML}.spreadsheetml.sheet` }],
  ["xlsb", { format: "sheets", mime: "application/vnd.ms-excel.sheet.binary.macroenabled.12" }],
  ["xls", { format: "sheets", mime: "application/vnd.ms-excel" }],
  ["et", { format: "sheets", mime: "application/vnd.ms-excel" }],
  ["ods", { format: "sheets", mime: "application/vnd.oasis.opendocument.spreadsheet" }]
])

/** Returns undefined for all other files, such as plain text. */
export const documentType = (name: string) => FORMATS.get(/\.([^./\\]*)$/.exec(name)?.[1]?.toLowerCase() ?? "")

export const documentExtensions: readonly string[] = [...FORMATS.keys()]
