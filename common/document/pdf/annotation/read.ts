// Reads what lies on the pages of a PDF: the entries of its forms, and remarks.

import { AnnotationType } from "pdfjs-dist/legacy/build/pdf.mjs"
import type { PDFDocumentProxy } from "pdfjs-dist/types/src/display/api.js"

export interface Annotation {
  id: string
  pageIndex: number
  subtype: string
  /** What a program uses the subtype for, such as a pen for highlighting. */
  it?: string
  rect: readonly number[]
  annotationFlags: number
  titleObj?: { str: string }
  contentsObj?: { str: string }
  richText?: { str: string }
  /** The lines that it shows. */
  textContent?: readonly string[]
  /** The marked lines, with four corners each. */
  quadPoints?: Iterable<number> | null
  inReplyTo?: string | null
  replyType?: string
  /** Set if it only says that somebody has accepted or ticked off a remark. */
  state?: string | null
}

/** A field of a form. */
export interface Field extends Annotation {
  subtype: "Widget"
  fieldType: "Tx" | "Btn" | "Ch" | "Sig" | null
  fieldName: string
  fieldValue: string | readonly string[] | null
  password: boolean
  hidden: boolean
  pushButton?: boolean
  /** The values of a chosen check box and radio button. */
  exportValue?: string
  buttonValue?: string | null
  options?: readonly { exportValue: string; displayValue: string }[]
}

export interface Signature {
  id: string
  fieldName: string
  signerName: string | null
  /** "D:20240315101500+08'00'" */
  signingTime: string | null
}

const { LINK, POPUP, WIDGET } = AnnotationType
const FIELDS = new Set([WIDGET])
/** A popup repeats the remark that it belongs to. */
const FIELDS_AND_REMARKS = new Set(Object.values(AnnotationType).filter((type) => type !== LINK && type !== POPUP))

/** Without links, of which a paper has hundreds, this takes no time. Page by page, pdf.js would read their text again. */
export async function readAnnotations(document: PDFDocumentProxy, withRemarks: boolean) {
  const types = withRemarks ? FIELDS_AND_REMARKS : FIELDS
  const found = ((await document.getAnnotationsByType(types, new Set())) ?? []) as (Annotation | Field)[]
  const isSignable = found.some((annotation) => isField(annotation) && annotation.fieldType === "Sig")
  const signatures = isSignable ? ((await document.getSignatures()) as Signature[] | null) : null
  const fields = found.filter(isField)
  const remarks = found.filter((annotation) => !isField(annotation))
  return {
    fields: Map.groupBy(fields, ({ pageIndex }) => pageIndex + 1),
    remarks: Map.groupBy(remarks, ({ pageIndex }) => pageIndex + 1),
    signatures: signatures ?? []
  }
}

const isField = (annotation: Annotation): annotation is Field => annotation.subtype === "Widget"
