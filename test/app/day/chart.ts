// A script that the user runs in the terminal: it makes a chart and a table of the observations in the current folder.

import { readFileSync, writeFileSync } from "node:fs"
import sharp from "sharp"
import { zipOf } from "#test/zip.ts"

const [, ...rows] = readFileSync("观察.csv", "utf8")
  .trim()
  .split("\n")
  .map((line) => line.split(","))

const bars = rows.map(([, , count], at) => {
  const height = Number(count) * 20
  return `<rect x="${40 + at * 80}" y="${180 - height}" width="50" height="${height}" fill="#24589e"/>`
})
const chart = `<svg xmlns="http://www.w3.org/2000/svg" width="320" height="200"><path fill="#fff" d="M0 0h320v200H0z"/>${bars.join("")}</svg>`
await sharp(Buffer.from(chart)).png().toFile("苍鹭.png")

const relations = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
const sheetRows = rows.map((row, at) => {
  const cells = row.map((cell, column) => `<c r="${"ABC"[column]}${at + 1}" t="inlineStr"><is><t>${cell}</t></is></c>`)
  return `<row r="${at + 1}">${cells.join("")}</row>`
})
const workbook = {
  "xl/workbook.xml": `<workbook xmlns:r="${relations}"><sheets><sheet name="苍鹭" r:id="a"/></sheets></workbook>`,
  "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="a" Type="${relations}/worksheet" Target="worksheets/sheet1.xml"/></Relationships>`,
  "xl/worksheets/sheet1.xml": `<worksheet><sheetData>${sheetRows.join("")}</sheetData></worksheet>`
}
writeFileSync("苍鹭.xlsx", await zipOf(workbook))
console.log("图和表已保存")
