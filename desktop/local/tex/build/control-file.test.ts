import { expect, test } from "vitest"
import { secureControlFile } from "#desktop/local/tex/build/control-file.ts"

const secure = (content: string, origin = { root: "/build/files", directory: "." }) =>
  secureControlFile(Buffer.from(`<bcf:controlfile>${content}</bcf:controlfile>`), origin)

test.for([
  ["", true],
  ["Journal of $1, $2$3", true],
  ["[$1]$2 50%", true],
  [String.raw`\\mkbibemph\{$1\} \$5 a\@b`, true],
  ["@{[`touch ran`]}", false],
  ["$1[`touch ran`]", false],
  ["$1{`touch ran`}", false],
  ["$1->@*", false],
  ["${`touch ran`}", false],
  ["$MAPLOOP", false],
  [String.raw`\$MAPLOOP`, false],
  [String.raw`\\@{[1]}`, false],
  ['".`touch ran`."', false],
  ["end\\", false]
] as const)("a source map may put in %s: %s", ([replacement, isAllowed]) => {
  const run = () => secure(`<bcf:map_step map_replace="${replacement.replaceAll('"', "&quot;")}"/>`)
  if (isAllowed) expect(run()).toContain("map_replace=")
  else expect(run).toThrow("DeclareSourcemap")
})

test.for([
  '<bcf:datasource type="file" datatype="bibtex;`touch ran`">a.bib</bcf:datasource>',
  '<bcf:datasource type="file::bibtex;`touch ran`;#" datatype="bibtex">a.bib</bcf:datasource>',
  '<bcf:citekey order="1" intorder="}.`touch ran`.q{">a</bcf:citekey>',
  `<bcf:sort locale="x').\`touch ran\`.('"/>`,
  '<bcf:sortitem pad_char="}.`touch ran`.q{">title</bcf:sortitem>',
  '<bcf:part type="literal">}.`touch ran`.q{</bcf:part>',
  '<bcf:part type="literal">&#125;.`touch ran`.q&#123;</bcf:part>'
])("refuses %s", (element) => {
  expect(() => secure(element)).toThrow("touch ran")
})

test.for([
  ["文献.bib", true],
  ["../refs/a,b.bib", true],
  ["refs/*.bib", true],
  ["../../a.bib", false],
  ["/home/zhang/Zotero/a.bib", false],
  ["/build/files2/a.bib", false],
  ["~zhang/*.bib", false],
  ["{a.bib,/home/zhang/a.bib}", false]
] as const)("a document in a folder may use the bibliography %s: %s", ([path, isAllowed]) => {
  const source = `<bcf:datasource type="file" datatype="bibtex">${path}</bcf:datasource>`
  const run = () => secure(source, { root: "/build/files", directory: "正文" })
  if (isAllowed) expect(run()).toContain(path)
  else expect(run).toThrow(path)
})

test("fields that keep their braces are shortened before the bibliography is sorted by them", () => {
  const fields = `<bcf:field fieldtype="field" datatype="literal">title</bcf:field>
    <bcf:field fieldtype="field" datatype="literal">presort</bcf:field>
    <bcf:field fieldtype="list" datatype="name">author</bcf:field>
    <bcf:field fieldtype="field" datatype="uri">url</bcf:field>`
  const sorted = (item: string) =>
    [
      ...secure(`${fields}<bcf:sortingtemplate><bcf:sort order="1">${item}</bcf:sort></bcf:sortingtemplate>`).matchAll(
        /<sortitem(.*?)>(.*?)</g
      )
    ].map(([, attributes, text]) => text + attributes!)
  const start = ' substring_width="5" substring_side="left"'
  const end = ' substring_width="5" substring_side="right"'
  const cases: [item: string, expected: string[]][] = [
    ["<bcf:sortitem>title</bcf:sortitem>", ["title"]],
    ["<bcf:sortitem>author</bcf:sortitem>", ["author"]],
    ['<bcf:sortitem literal="1">0000</bcf:sortitem>', ['0000 literal="1"']],
    ["<bcf:sortitem>presort</bcf:sortitem>", [`presort${start}`]],
    ['<bcf:sortitem literal="0">presort</bcf:sortitem>', [`presort literal="0"${start}`]],
    ['<bcf:sortitem substring_width="-1">url</bcf:sortitem>', [`url${start}`]],
    ['<bcf:sortitem substring_width="4">url</bcf:sortitem>', ['url substring_width="4"']],
    ['<bcf:sortitem content="presort"><bcf:substring_width>99</bcf:substring_width></bcf:sortitem>', [start]],
    ["<bcf:sortitem>labelalpha</bcf:sortitem>", [`labelalpha${start}`, `labelalpha${end}`]]
  ]
  for (const [item, expected] of cases) expect(sorted(item), item).toEqual(expected)
})

test("a document can't set the files that Biber writes", () => {
  const option = (key: string) => `<bcf:option><bcf:key>${key}</bcf:key><bcf:value>x</bcf:value></bcf:option>`
  const secured = secure(`<bcf:options component="biber">${option("bcf")}${option("sortcase")}</bcf:options>`)
  expect(secured).toMatch(/^<controlfile><options component="biber"><option><key>sortcase<\/key>/)
})
