import { expect, test } from "vitest"
import { embeddedFiles } from "#desktop/local/tex/build/embedded-files.ts"

/** As TeX writes it. */
function special(text: string) {
  const bytes = Buffer.from(text)
  const length = Buffer.alloc(4)
  length.writeUInt32BE(bytes.length)
  return Buffer.concat([
    bytes.length < 256 ? Buffer.from([0xef, bytes.length]) : Buffer.concat([Buffer.from([0xf2]), length]),
    bytes
  ])
}

test.each([
  ["pdf:fstream @a (C:/论文 (1)/a.txt)<</Type/EmbeddedFile/Name(b)>>", ["C:/论文 (1)/a.txt"]],
  [`pdf: fstream @${"a".repeat(300)} (a)`, ["a"]],
  ["%(\npdf:%(\nfstream @a %(\n (a)", ["a"]],
  ["pdf:fstream @a <2F 612F\n62>", ["/a/b"]],
  ["pdf:image bbox 0 0 9 9 (\\057a\\(\\\n1\\))", ["/a(1)"]],
  ['PSfile="图 1.eps" llx=0', ["图 1.eps", "llx", "0"]],
  ["%pdf:\nPSfile=a", ["a"]],
  ["html:<img src='a b.pdf'>", ["<img", "src", "a b.pdf", ">"]],
  ["pdf:ann <</A<</S/GoToR/F(/a.pdf)>>>>", []],
  ["color push gray 0", []]
])("of the special %s, the names of embedded files are found", (text, names) => {
  const output = Buffer.concat([Buffer.from([0xf7, 0xef]), special(text), special("pdf:eop"), Buffer.from("(c)")])
  expect(embeddedFiles(output)).toEqual(names)
})

test("a name that is longer than any path is refused", () => {
  expect(() => embeddedFiles(special(`pdf:fstream @a (${"./".repeat(5000)}a)`))).toThrow("./././")
})
