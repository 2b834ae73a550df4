// A script that the user runs in the terminal: it makes a chart and a table of the observations in the current folder.

import { readFileSync, writeFileSync } from "node:fs"
import { utils, write } from "@e965/xlsx"
import sharp from "sharp"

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

const workbook = utils.book_new(utils.aoa_to_sheet(rows), "苍鹭")
writeFileSync("苍鹭.xlsx", write(workbook, { type: "buffer", bookType: "xlsx" }))
console.log("图和表已保存")
