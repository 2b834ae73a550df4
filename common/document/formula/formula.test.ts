import { expect, test } from "vitest"
import { textIn } from "#common/document/office-text.ts"
import { parseXml } from "#common/document/xml.ts"

const run = (text: string, properties = "") => `<m:r><m:rPr>${properties}</m:rPr><m:t>${text}</m:t></m:r>`
const part = (name: string, ...content: string[]) => `<m:${name}>${content.join("")}</m:${name}>`
const [a, b, x, n] = ["a", "b", "x", "n"].map((letter) => run(letter))
const upright = '<m:sty m:val="p"/>'

test.for([
  [part("f", part("num", a!), part("den", b!)), String.raw`\frac{a}{b}`],
  [part("f", `<m:fPr><m:type m:val="noBar"/></m:fPr>`, part("num", n!), part("den", b!)), String.raw`{n \atop b}`],
  [part("rad", part("deg"), part("e", x!)), String.raw`\sqrt{x}`],
  [part("rad", part("deg", run("3")), part("e", x!)), String.raw`\sqrt[3]{x}`],
  [part("sSup", part("e", run("10")), part("sup", run("−5"))), "10^{-5}"],
  [part("sSup", part("e", part("sSub", part("e", x!), part("sub", run("1")))), part("sup", run("2"))), "{x_1}^2"],
  [part("sPre", part("sub", run("6")), part("sup", run("12")), part("e", run("C"))), "{}_6^{12}C"],
  [
    part("nary", `<m:naryPr><m:chr m:val="∑"/></m:naryPr>`, part("sub", run("i=1")), part("sup", n!), part("e", x!)),
    String.raw`\sum_{i=1}^n x`
  ],
  [part("nary", part("sub"), part("sup"), part("e", run("f"))), String.raw`\int f`],
  [part("func", part("fName", run("sin", upright)), part("e", run("α"))), String.raw`\sin\alpha`],
  [
    part("func", part("fName", part("limLow", part("e", run("lim", upright)), part("lim", run("x→0")))), part("e", x!)),
    String.raw`\lim_{x\to0} x`
  ],
  [part("acc", `<m:accPr><m:chr m:val="̅"/></m:accPr>`, part("e", x!)), String.raw`\bar{x}`],
  [part("acc", part("e", x!)), String.raw`\hat{x}`],
  [part("bar", `<m:barPr><m:pos m:val="top"/></m:barPr>`, part("e", a!, b!)), String.raw`\overline{ab}`],
  [part("limLow", part("e", part("groupChr", part("e", a!))), part("lim", n!)), String.raw`\underbrace{a}_n`],
  [
    part("groupChr", `<m:groupChrPr><m:chr m:val="→"/><m:pos m:val="top"/></m:groupChrPr>`, part("e", a!)),
    String.raw`\vec{a}`
  ],
  [part("sSup", part("e", run("3")), part("sup", run("2"))) + run("4"), "3^{2}4"],
  [part("d", part("e", a!), part("e", b!)), "(a|b)"],
  [
    part(
      "d",
      `<m:dPr><m:begChr m:val="∣"/><m:endChr m:val="∣"/></m:dPr>`,
      part("e", part("f", part("num", a!), part("den", b!)))
    ),
    String.raw`\left|\frac{a}{b}\right|`
  ],
  [
    part(
      "d",
      `<m:dPr><m:begChr m:val="{"/><m:endChr m:val=""/></m:dPr>`,
      part("e", part("eqArr", part("e", run("1,&amp;x&gt;0")), part("e", run("0,&amp;x≤0"))))
    ),
    String.raw`\left\{\begin{aligned}1,&x>0 \\ 0,&x\le0\end{aligned}\right.`
  ],
  [part("m", part("mr", part("e", a!), part("e", b!))), String.raw`\begin{matrix}a & b\end{matrix}`],
  [part("eqArr", part("e", run("E=m#"), part("d", part("e", run("2.1"))))), String.raw`E=m\tag{2.1}`],
  [part("phant", `<m:phantPr><m:show m:val="0"/></m:phantPr>`, part("e", a!)) + b!, "b"],
  [
    run("R", '<m:scr m:val="double-struck"/>') + run("wβ", '<m:sty m:val="b"/>'),
    String.raw`\mathbb{R}\mathbf{w}\boldsymbol{\beta}`
  ],
  [run("降温=5%") + run(" if ", "<m:nor/>") + run("𝑥"), String.raw`\text{降温}=5\%\text{ if }x`],
  [run("x≠0, m^2", "<m:nor/>") + run("&amp;"), String.raw`\text{x}\ne\text{0, m\textasciicircum2}\&`],
  [
    part("d", `<m:dPr><m:begChr m:val="【"/><m:endChr m:val="】"/></m:dPr>`, part("e", part("rad", part("e", a!)))),
    String.raw`【\sqrt{a}】`
  ],
  [`<w:del>${a}</w:del><w:ins>${b}</w:ins>`, "b"]
])("%s is %s", ([formula, latex]) => {
  expect(textIn(parseXml(`<m:oMath>${formula}</m:oMath>`))).toBe(`$${latex}$`)
})

test("formulas that stand on their own lines can be told from those in the text", () => {
  const formulas = `<m:oMathPara>${part("oMath", a!)}${part("oMath", b!)}</m:oMathPara>`
  expect(textIn(parseXml(`<w:p>${formulas}${part("oMath")}</w:p>`))).toBe("$$a$$\n$$b$$\n")
})
