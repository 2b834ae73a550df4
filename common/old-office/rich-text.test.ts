import { expect, test } from "vitest"
import { documentText } from "#common/document/office.ts"

const fonts = String.raw`{\fonttbl{\f0\froman Times{\*\falt Arial};}{\f1\fcharset134 SimSun;}{\f2\fcharset2 Symbol;}}`

test.for([
  ["Chinese in escaped bytes, one of them a letter", String.raw`{\f1 \'c2\'db\'ce\'c4 \'81A}`, "论文 丄"],
  [
    "characters with a substitute for old programs",
    String.raw`2.5\u8451?C \uc2\u-10179\'a1\'a1\u-8704\'a1\'a1x`,
    "2.5℃C 😀x"
  ],
  ["text that isn't escaped", String.raw`绿地\par 降温`, "绿地\n降温"],
  ["a power and a symbol", String.raw`10{\super -3} {\f2 m}g`, "10^{-3} μg"],
  ["what isn't printed", String.raw`{\*\generator x;}1{\v 2}{\deleted 3}{\field{\*\fldinst REF a}{\fldrslt 4}}`, "14"],
  [
    "a table of regressions",
    String.raw`\trowd\cellx1\cellx2\pard\intbl \cell\pard\intbl (1)\cell\row\trowd\pard\intbl {绿地率\par (%)}\cell -0.052{\super **}\cell\row * p < 0.05`,
    "\t(1)\t\n绿地率 (%)\t-0.052^{**}\t\n* p < 0.05"
  ],
  ["a footnote", String.raw`前{\footnote 1998 年}后`, "前后\n\n\n1998 年"]
])("RTF files have the text that is printed: %s", async ([, source, text]) => {
  const file = new TextEncoder().encode(String.raw`{\rtf1\ansi\ansicpg936\deff0${fonts}\pard ${source}}`)
  expect((await documentText(file)).trimEnd()).toBe(text)
})

test("a web page in an archive with its pictures is read, and Word's old XML", async () => {
  const archive = `MIME-Version: 1.0\r\nContent-Type: multipart/related; boundary="-=x"\r\n\r\n---=x\r
Content-Transfer-Encoding: quoted-printable\r\nContent-Type: text/html; charset="gb2312"\r\n\r\n<p class=3Da>=C2=DB=CE=\r
=C4 2.5</p>\r\n---=x--`
  expect((await documentText(new TextEncoder().encode(archive))).trim()).toBe("论文 2.5")
  const xml = `<?xml version="1.0"?><w:wordDocument xmlns:w="w"><w:p><w:r><w:t>摘要</w:t></w:r></w:p><w:p><w:r><w:t>1</w:t></w:r></w:p></w:wordDocument>`
  expect((await documentText(new TextEncoder().encode(xml))).trim()).toBe("摘要\n1")
})

test("a web page that was saved as a document is read", async () => {
  const page = "<html><title>x</title><style>p{}</style><p>10<sup>3</sup>\n例<br>甲<table><tr><td>乙<td>1.5</table>"
  expect((await documentText(new TextEncoder().encode(page))).trim()).toBe("10^3 例\n甲\n乙\t1.5")
})
