import { expect, test } from "vitest"
import { readSlides } from "#common/document/slides.ts"
import { zipOf } from "#test/zip.ts"

test("a hidden slide is read with its table, the numbers of its chart, its diagrams and the speaker's notes", async () => {
  const relationships = (...types: string[]) =>
    `<Relationships>${types.map((type) => `<Relationship Id="${type}" Type="r/${type}" Target="${type}.xml"/>`).join("")}</Relationships>`
  const paragraph = (content: string) => `<a:p>${content}</a:p>`
  const run = (text: string) => `<a:r><a:t>${text}</a:t></a:r>`
  const shape = (type: string, content: string) =>
    `<p:sp><p:nvSpPr><p:nvPr><p:ph type="${type}"/></p:nvPr></p:nvSpPr><p:txBody>${paragraph(content)}</p:txBody></p:sp>`
  const number = (content: string) => `<a:fld type="slidenum"><a:t>${content}</a:t></a:fld>`
  const row = (...cells: string[]) =>
    `<a:tr>${cells.map((text) => `<a:tc>${paragraph(text && run(text))}</a:tc>`).join("")}</a:tr>`
  const points = (kind: string, values: (string | undefined)[], format = "General") =>
    `<c:${kind}Ref><c:f/><c:${kind}Cache><c:formatCode>${format}</c:formatCode>${values
      .map((value, index) => (value === undefined ? "" : `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`))
      .join("")}</c:${kind}Cache></c:${kind}Ref>`
  const title = (text: string) => `<c:title><c:tx>${text}</c:tx></c:title>`
  const series = (name: string, values: (string | undefined)[], format?: string) =>
    `<c:ser><c:tx>${points("str", [name])}</c:tx><c:cat>${points("str", ["一月", "二月", "三月"])}</c:cat><c:val>${points("num", values, format)}</c:val></c:ser>`
  const point = (text: string, type = "") => `<dgm:pt ${type}><dgm:t>${paragraph(run(text))}</dgm:t></dgm:pt>`
  const file = await zipOf({
    "_rels/.rels": relationships("officeDocument"),
    "officeDocument.xml": "<p:presentation/>",
    "_rels/officeDocument.xml.rels": relationships("slide"),
    "_rels/slide.xml.rels": relationships("chart", "flow", "flowDrawing", "team", "notesSlide"),
    "slide.xml": `<p:sld show="0">${shape("title", run("结果"))}<a:tbl>${row("西安", "", "2")}</a:tbl><c:chart r:id="chart"/><dgm:relIds r:dm="flow"/><dgm:relIds r:dm="team"/>${shape("sldNum", number("7"))}</p:sld>`,
    "chart.xml": `<c:chartSpace><c:chart>${title(`<c:rich>${paragraph(run("均值"))}</c:rich>`)}<c:plotArea><c:valAx>${title(points("str", ["温度 (℃)"]))}</c:valAx><c:barChart>${series("甲", ["0.30000000000000004", undefined, "4.5"])}${series("乙", ["0.080299"], "0%")}</c:barChart></c:plotArea></c:chart></c:chartSpace>`,
    "flow.xml": `<dgm:dataModel><a:extLst><a:ext><dsp:dataModelExt relId="flowDrawing"/></a:ext></a:extLst></dgm:dataModel>`,
    "flowDrawing.xml": `<dsp:drawing>${paragraph(run("纳入 126"))}${paragraph("")}${paragraph(run("分析 98"))}</dsp:drawing>`,
    "team.xml": `<dgm:dataModel><dgm:ptLst>${point("组长")}${point("占位", 'type="pres"')}</dgm:ptLst></dgm:dataModel>`,
    "notesSlide.xml": `<p:notes><p:cSld><p:spTree>${shape("body", run("先说样本"))}${shape("sldNum", number("7"))}</p:spTree></p:cSld></p:notes>`
  })
  const [text] = await readSlides(file, { limit: 1e6, tooLarge: "", damaged: "" })
  expect(text?.split("\n").filter(Boolean)).toEqual([
    "[Hidden]",
    "结果",
    "西安\t\t2",
    "[Chart] 均值",
    "Axes: 温度 (℃)",
    "\t一月\t二月\t三月",
    "甲\t0.3\t\t4.5",
    "乙\t8.0299%",
    "纳入 126",
    "分析 98",
    "组长",
    "[Notes]",
    "先说样本"
  ])
})

test("on a slide, crossed-out text is marked, and only signs and letters of a symbol font are symbols", async () => {
  const run = (text: string, strike: string) => `<a:r><a:rPr strike="${strike}"/><a:t>${text}</a:t></a:r>`
  const symbols = (text: string, fonts: string) => `<a:r><a:rPr>${fonts}</a:rPr><a:t>${text}</a:t></a:r>`
  const file = await zipOf({
    "_rels/.rels": `<Relationships><Relationship Id="1" Type="r/officeDocument" Target="p.xml"/></Relationships>`,
    "p.xml": "<p:presentation/>",
    "_rels/p.xml.rels": `<Relationships><Relationship Id="1" Type="r/slide" Target="slide.xml"/></Relationships>`,
    "slide.xml": `<p:sld><p:sp><p:txBody><a:p>${run("样本 12", "sngStrike")}${run("样本 11", "noStrike")}${symbols(" m\uf06d", '<a:sym typeface="Symbol"/>')}${symbols("m", '<a:latin typeface="Symbol"/>')}</a:p></p:txBody></p:sp></p:sld>`
  })
  expect((await readSlides(file, { limit: 1e6, tooLarge: "", damaged: "" })).join("")).toContain(
    "~~样本 12~~样本 11 mμμ"
  )
})
