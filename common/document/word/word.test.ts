/*
 * Checks the text that `readDocument` returns for tiny Word documents built from XML strings. The
 * helpers write paragraphs, runs and fields, `officeFileOf` packs them into a file with its other
 * parts, and the tests compare the text of the first page. One table has lists of paragraphs,
 * whose numbers depend on those before them; the other has the content of a single paragraph. All
 * but the test of damaged styles share the same numbering and styles, so an edit there can change
 * the expected text of several cases.
 */
import { expect, test } from "vitest"
import { readDocument } from "#common/document/read.ts"
import { officeFileOf } from "#test/zip.ts"

const paragraph = (text: string, properties = "") =>
  `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
const styled = (style: string, text: string) => paragraph(text, `<w:pStyle w:val="${style}"/>`)
/**
 * `more` lands in the paragraph's own properties, behind the list. A `w:rPr` there formats the
 * paragraph mark, not the text.
 */
const listed = (list: number, level: number, text: string, more = "") =>
  paragraph(text, `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>${more}`)
const level = (index: number, format: string, text: string, more = "") =>
  `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/>${more}</w:lvl>`

/**
 * Lists 2, 3, 4 and 6 share one abstract list, and therefore its counter: 甲 in list 2 gets 1, and
 * 乙 in list 3 goes on with 2. List 4 overrides the start, so it goes on with 7 and 8. In the
 * headings, `isLgl` turns the chapter's Chinese numeral into a digit, which gives 1.1 below 第一章.
 * `lvlRestart` with 0 keeps the third level counting, so ② follows ① even after a new first level.
 */
const numbering = `<w:numbering>
  <w:abstractNum w:abstractNumId="0">
    ${level(0, "chineseCountingThousand", "第%1章", '<w:pStyle w:val="1"/>')}
    ${level(1, "decimal", "%1.%2", '<w:pStyle w:val="2"/><w:isLgl/>')}
  </w:abstractNum>
  <w:abstractNum w:abstractNumId="1">
    ${level(0, "decimal", "审稿人 %1")}
    ${level(1, "lowerLetter", "(%2)")}
    ${level(2, "decimalEnclosedCircleChinese", "%3", '<w:lvlRestart w:val="0"/>')}
  </w:abstractNum>
  <w:abstractNum w:abstractNumId="2">${level(0, "bullet", "\uf0b7")}</w:abstractNum>
  <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>
  <w:num w:numId="2"><w:abstractNumId w:val="1"/></w:num>
  <w:num w:numId="3"><w:abstractNumId w:val="1"/></w:num>
  <w:num w:numId="4"><w:abstractNumId w:val="1"/>
    <w:lvlOverride w:ilvl="0"><w:startOverride w:val="7"/></w:lvlOverride></w:num>
  <w:num w:numId="5"><w:abstractNumId w:val="2"/></w:num>
  <w:num w:numId="6"><w:abstractNumId w:val="1"/>
    <w:lvlOverride w:ilvl="4000000000"><w:startOverride w:val="7"/>${level(4_000_000_000, "decimal", "%1")}</w:lvlOverride></w:num>
</w:numbering>`
const deletedMark = "<w:rPr><w:del/></w:rPr>"
const hiddenMark = "<w:rPr><w:vanish/></w:rPr>"
/**
 * Only style 1 names the list. Styles 2 and own get it through `basedOn`, and since the second
 * level of the list is tied to style 2, both count there: 1.1, then 1.2. The last two styles are
 * for runs, which refer to them by `rStyle`.
 */
const styles = `<w:styles>
  <w:style w:styleId="1"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>
  <w:style w:styleId="2"><w:basedOn w:val="1"/></w:style>
  <w:style w:styleId="own"><w:basedOn w:val="2"/></w:style>
  <w:style w:styleId="mark"><w:rPr><w:vertAlign w:val="superscript"/></w:rPr></w:style>
  <w:style w:styleId="greek"><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr></w:style>
</w:styles>`

async function textOf(body: string, withRemarks = false) {
  const file = await officeFileOf(`<w:document><w:body>${body}</w:body></w:document>`, { numbering, styles })
  return (await readDocument("稿.docx", file, { withRemarks })).pages[0]?.text
}

// The first item of each case is only its title, which replaces `%s`. In the last case, the
// deleted mark of 乙 joins it to 丙, so 丙 has no number and 丁 gets 3 instead of 4.
test.for([
  [
    "headings, whose styles have the number",
    [styled("1", "绪论"), styled("2", "背景"), styled("own", "问题"), styled("1", "方法"), styled("2", "抽样")],
    ["第一章 绪论", "1.1 背景", "1.2 问题", "第二章 方法", "2.1 抽样"]
  ],
  [
    "a heading without a number, which its paragraph has switched off",
    [styled("1", "绪论"), paragraph("致谢", '<w:pStyle w:val="1"/><w:numPr><w:numId w:val="0"/></w:numPr>')],
    ["第一章 绪论", "致谢"]
  ],
  ["levels that no list can have", [listed(6, 0, "甲"), listed(6, 4_000_000_000, "乙")], ["审稿人 1 甲", "乙"]],
  [
    "levels, of which one doesn't begin again",
    [
      listed(2, 0, "甲"),
      listed(2, 1, "一"),
      listed(2, 2, "点"),
      listed(2, 0, "乙"),
      listed(2, 1, "一"),
      listed(2, 2, "点")
    ],
    ["审稿人 1 甲", "(a) 一", "① 点", "审稿人 2 乙", "(a) 一", "② 点"]
  ],
  [
    "lists that go on behind others, or begin anew",
    [listed(2, 0, "甲"), listed(5, 0, "点"), listed(3, 0, "乙"), listed(4, 0, "丙"), listed(4, 0, "丁")],
    ["审稿人 1 甲", "• 点", "审稿人 2 乙", "审稿人 7 丙", "审稿人 8 丁"]
  ],
  [
    "a deleted paragraph, which isn't counted",
    [listed(2, 0, "甲"), listed(2, 0, "", deletedMark), listed(2, 0, "", hiddenMark), listed(2, 0, "乙")],
    ["审稿人 1 甲", "", "", "审稿人 2 乙"]
  ],
  [
    "two paragraphs that were joined",
    [listed(2, 0, "甲"), listed(2, 0, "乙", deletedMark), listed(2, 0, "丙"), listed(2, 0, "丁")],
    ["审稿人 1 甲", "审稿人 2 乙", "丙", "审稿人 3 丁"]
  ]
] as const)("numbers are written as they are printed: %s", async ([, body, lines]) => {
  // Each paragraph gives one line, even an empty one, so deleted and hidden paragraphs stay as
  // empty strings in the expected list.
  expect(await textOf(body.join(""))).toBe(lines.join("\n"))
})

test("styles that are based on each other, or have no identifier, don't stop the reading", async () => {
  // Styles 1 and 2 form a loop, in which the chain has to end after both were visited once. The
  // first style has no `styleId`, and must not be taken for the style of a paragraph that names
  // none, such as 甲 below.
  const damaged = `<w:styles><w:style><w:name w:val="a"/></w:style>
    <w:style w:styleId="1"><w:basedOn w:val="2"/></w:style><w:style w:styleId="2"><w:basedOn w:val="1"/></w:style></w:styles>`
  const body = paragraph("甲") + styled("1", "乙")
  const file = await officeFileOf(`<w:document><w:body>${body}</w:body></w:document>`, { styles: damaged })
  expect((await readDocument("稿.docx", file)).pages[0]?.text).toBe("甲\n乙")
})

test("the sign of a heading stands before its number", async () => {
  // With remarks, a heading is marked by its sign; the cases above leave them out and expect the
  // bare number.
  expect(await textOf(styled("1", "绪论"), true)).toBe("# 第一章 绪论")
})

const run = (text: string, properties = "") => `<w:r><w:rPr>${properties}</w:rPr><w:t>${text}</w:t></w:r>`
const raised = '<w:vertAlign w:val="superscript"/>'
const fieldSign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const code = (text: string) => `<w:r><w:instrText>${text}</w:instrText></w:r>`
/**
 * Content before a separator is the field's code, and content behind it is the result that is
 * shown. `result` writes the separator itself, so it has to come after every `code`.
 */
const field = (...content: string[]) => fieldSign("begin") + content.join("") + fieldSign("end")
/**
 * The entry sits inside the opening sign, and there is no separator or result: the text has to
 * come from the entry's settings alone.
 */
const formField = (entry: string) =>
  `<w:r><w:fldChar w:fldCharType="begin"><w:ffData>${entry}</w:ffData></w:fldChar></w:r>${fieldSign("end")}`
const result = (text: string) => fieldSign("separate") + run(text)
/**
 * The box has a paragraph of its own, so its text is expected on a new line after the paragraph
 * that holds it: 3, box, 4 becomes 34, then 图 2.
 */
const box = `<w:txbxContent>${paragraph("图 2")}</w:txbxContent>`

// Positions count in half points: 8 is above the minimum of 4 and makes a superscript, unless the
// whole line is raised, as with 学号. Braces are expected where the raised part has several
// characters or a digit follows it. In the font case, the run's own `rFonts` has only a hint, so
// the Symbol font must still come from the style. In the nested field, 7 belongs to the code of
// the outer one, and only 12 is shown. List entries count from 0, so 1 picks 博士.
test.for([
  ["a power", [run("126"), run("3", raised), run(" 例")], "126^3 例"],
  ["a number behind a footnote mark", [run("例"), run("1", raised), run("26")], "例^{1}26"],
  ["a power in pieces", [run("10"), run("−", raised), run("5", raised)], "10^{−5}"],
  ["an index", [run("CO"), run("2", '<w:vertAlign w:val="subscript"/>')], "CO_2"],
  ["a style", [run("5"), run("a", '<w:rStyle w:val="mark"/>')], "5^a"],
  ["a position", [run("5"), run("2", '<w:position w:val="8"/>')], "5^2"],
  ["an inserted position", [run("5"), `<w:ins>${run("2", '<w:position w:val="8"/>')}</w:ins>`], "5^2"],
  ["the position of a whole line", [run("学号", '<w:position w:val="8"/>')], "学号"],
  [
    "symbols",
    [`<w:r><w:sym w:font="Symbol" w:char="F053"/></w:r>`, run("m", '<w:rFonts w:ascii="Symbol"/>'), run("g")],
    "Σμg"
  ],
  ["a style's font", [run("m", '<w:rStyle w:val="greek"/><w:rFonts w:hint="eastAsia"/>'), run("g")], "μg"],
  [
    "a symbol for new versions",
    [
      run("5"),
      `<w:r><mc:AlternateContent><mc:Choice><w16se:symEx/></mc:Choice><mc:Fallback><w:t>☑</w:t></mc:Fallback></mc:AlternateContent></w:r>`
    ],
    "5☑"
  ],
  ["hidden text", [run("12"), run("9", "<w:vanish/>"), run("3", '<w:vanish w:val="0"/>')], "123"],
  ["crossed-out text", [run("1", "<w:strike/>"), run("2", "<w:strike/>"), run("15")], "~~12~~15"],
  [
    "a pronunciation",
    [`<w:r><w:ruby><w:rt>${run("pīn")}</w:rt><w:rubyBase>${run("拼")}</w:rubyBase></w:ruby></w:r>`],
    "拼"
  ],
  ["a text box", [run("3"), `<w:r><w:pict>${box}</w:pict></w:r>`, run("4")], "34\n图 2"],
  ["a deleted text box", [`<w:del><w:r><w:pict>${box}</w:pict></w:r></w:del>`, run("3")], "3"],
  [
    "a formula of another program",
    [run("10"), '<w:r><w:object><o:OLEObject ProgID="Equation.3"/></w:object></w:r>'],
    "10$…$"
  ],
  ["a formula in a field", [run("3"), field(code(" EQ \\f(1,"), code("2)"))], "3$\\frac{1}{2}$"],
  [
    "the number of a formula",
    [field(code("MACROBUTTON A \\* MERGEFORMAT ("), field(code("SEQ A"), result("2")), code(".1)"))],
    "(2.1)"
  ],
  ["a field within the code of another", [field(code("IF "), field(code("PAGE"), result("7")), result("12"))], "12"],
  [
    "check boxes",
    [
      formField("<w:checkBox><w:default w:val='0'/><w:checked/></w:checkBox>"),
      run("已婚 "),
      formField("<w:checkBox><w:default w:val='1'/><w:checked w:val='0'/></w:checkBox>"),
      run("未婚")
    ],
    "☑已婚 ☐未婚"
  ],
  [
    "the choice from a list",
    [formField('<w:ddList><w:result w:val="1"/><w:listEntry w:val="硕士"/><w:listEntry w:val="博士"/></w:ddList>')],
    "博士"
  ],
  ["a field without an end", [fieldSign("begin"), run("12")], "12"]
] as const)("characters are read as they are printed: %s", async ([, runs, text]) => {
  expect(await textOf(`<w:p>${runs.join("")}</w:p>`)).toBe(text)
})
