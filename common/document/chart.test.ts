/*
 * Builds a small chart as XML, in which each series points to its numbers by an id, and compares
 * the whole table that comes out.
 */
import { expect, test } from "vitest"
import { chartText } from "#common/document/chart.ts"
import { parseXml } from "#common/document/xml.ts"

test("the numbers of a box plot are read, whose format differs from that of other charts", () => {
  const level = (...texts: (string | number)[]) =>
    `<cx:lvl>${texts.map((text, index) => `<cx:pt idx="${index}">${text}</cx:pt>`).join("")}</cx:lvl>`
  const text = (value: string) => `<cx:tx><cx:txData><cx:f>Sheet1!$B$1</cx:f><cx:v>${value}</cx:v></cx:txData></cx:tx>`
  const data = (id: number, ...values: number[]) =>
    `<cx:data id="${id}"><cx:strDim type="cat">${level("春", "秋")}</cx:strDim><cx:numDim type="val">${level(...values)}</cx:numDim></cx:data>`
  const series = (id: number, name: string) =>
    `<cx:series layoutId="boxWhisker">${text(name)}<cx:dataId val="${id}"/></cx:series>`
  // The series stand in the opposite order to their data, so matching by position instead of id
  // would give 乙 the numbers 27.5 and 3.
  const chart = parseXml(`<cx:chartSpace><cx:chartData>${data(0, 27.5, 3)}${data(1, 28, 4)}</cx:chartData><cx:chart>
    <cx:title>${text("气温")}</cx:title><cx:plotArea><cx:plotAreaRegion>${series(1, "乙")}${series(0, "甲")}</cx:plotAreaRegion></cx:plotArea></cx:chart></cx:chartSpace>`)
  // Both series have the same categories, so the header is written only once.
  expect(chartText(chart)).toBe("[Chart] 气温\n\t春\t秋\n乙\t28\t4\n甲\t27.5\t3\n")
})
