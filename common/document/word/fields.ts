// Writes what fields print. Most of them store it, but formulas don't, and the labels of buttons are part of the code.

import { readFormulaField } from "#common/document/formula/field.ts"
import { textIn } from "#common/document/office-text.ts"
import { writeMarks } from "#common/document/text-marks.ts"
import { valueOf } from "#common/document/word/styles.ts"
import { child, children, isOn, type XmlElement } from "#common/document/xml.ts"

/** More fields are only open at once if a damaged file has lost their ends. */
const MAX_OPEN_FIELDS = 100

interface Field {
  /** Whether the whole field is raised or lowered. */
  align: string | undefined
  code: string
  /** The elements of the code, among them the results of other fields. */
  elements: XmlElement[]
  hasResult: boolean
  /** What the user has entered into a form field that has no text. */
  entry: string
}

/** Returns a function that must be called for each run in order. */
export function createFieldWriter() {
  const openFields: Field[] = []

  function addToCode(element: XmlElement, properties: XmlElement | undefined) {
    const field = openFields.findLast(({ hasResult }) => !hasResult)
    if (!field || element === properties) return
    const format = properties?.children.filter(
      ({ name }) => name !== "vertAlign" || alignOf(properties) !== field.align
    )
    const text = element.name === "instrText" ? { ...element, name: "t" } : element
    field.code += textIn(toElement("r", [toElement("rPr", format), text]))
    field.elements.push(element)
  }

  return (run: XmlElement) => {
    if (openFields.length > MAX_OPEN_FIELDS) return
    const properties = child(run, "rPr")
    for (const element of run.children) {
      const type = element.name === "fldChar" ? element.attributes["fldCharType"] : undefined
      if (type === "begin")
        openFields.push({
          align: alignOf(properties),
          code: "",
          elements: [],
          hasResult: false,
          entry: entryOf(child(element, "ffData"))
        })
      const field = type && openFields.at(-1)
      // Some programs write the entry as the result too.
      if (element.name === "t" && openFields.length > 0) openFields.at(-1)!.entry = ""
      if (type === "separate" && field) field.hasResult = true
      if (type === "end" && field) {
        openFields.pop()
        // Only now, so that no text is lost if the end is missing.
        for (const each of field.elements) Object.assign(each, toElement("instrText"))
        Object.assign(element, toElement("t"), { text: field.entry || writeMarks(printedText(field.code)) })
      }
      if (element.name !== "fldChar") addToCode(element, properties)
    }
  }
}

/** Word draws check boxes and the choice from a list itself. */
function entryOf(form: XmlElement | undefined) {
  const box = child(form, "checkBox")
  if (box) return isOn(box, child(box, "checked") ? "checked" : "default") ? "☑" : "☐"
  const list = child(form, "ddList")
  const choice = Number(valueOf(list, "result") ?? valueOf(list, "default") ?? 0)
  return children(list, "listEntry")[choice]?.attributes["val"] ?? ""
}

const alignOf = (properties: XmlElement | undefined) => valueOf(properties, "vertAlign")

const toElement = (name: string, children: XmlElement[] = []): XmlElement => ({
  name,
  attributes: {},
  children,
  text: ""
})

/** Programs for formulas print their numbers as the labels of buttons: MACROBUTTON name (2.1). */
const printedText = (code: string) =>
  readFormulaField(code) ?? /^\s*(?:MACRO|GOTO)BUTTON\s+\S+\s+(?:\\\*\s*\S+\s*)*(.*)$/is.exec(code)?.[1] ?? ""
