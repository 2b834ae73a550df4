/*
 * Checks the markdown dialect from its pieces to the whole: converting finished text to HTML,
 * completing text that is cut off, and cutting a growing text into blocks. The tables pair an
 * input with the exact result. The streaming cases feed ever longer beginnings of a text through
 * the cutter, passing each state on to the next call, and compare the outcome with converting the
 * text at once. The rest covers speed on long lines and what is shown before formulas are typeset.
 */
import { expect, test } from "vitest"
import { blankFormulas } from "#renderer/content/markdown/dialect/formula.ts"
import { heal } from "#renderer/content/markdown/dialect/heal.ts"
import { project, type ProjectionState } from "#renderer/content/markdown/dialect/projection.ts"
import { convertMarkdown } from "#renderer/content/markdown/worker/convert.ts"
import { sampleAnswer } from "#renderer/test/answer.ts"

/** Returns the HTML without its paragraph, and each formula as «its TeX». */
async function read(text: string) {
  const { html, formulas } = await convertMarkdown(text)
  // The HTML holds only a placeholder with a key; the typeset formula lies in formulas under that
  // key. Its annotation element repeats the TeX source, which is easier to compare than the
  // typeset markup.
  const tex = (key: string) => /<annotation[^>]*>([^<]*)/.exec(formulas[key] ?? "")?.[1]?.trim()
  return html
    .replace(/<span data-formula="(\w+)"><\/span>/g, (_, key: string) => `«${tex(key)}»`)
    .replace(/<\/?p>|\n/g, "")
}

// Many pairs guard a border: "$5 and $6" are prices while "$ x_1 $" is a formula, and "[^1]" is a
// note while "[^0-9]" is a pattern. A change that helps one side can easily break the other.
test.for([
  ["系数$\\rho$刻画", "系数«\\rho»刻画"],
  ["当\\(a_1*b\\)与\\[c_2*d\\]及$$e$$时", "当«a_1*b»与«c_2*d»及«e»时"],
  ["**取\\(a*b\\)或$c*d$**时", "<strong>取«a*b»或«c*d»</strong>时"],
  ["$ x_1 $ 与 $\\pm$0.3 $\\mu$m", "«x_1» 与 «\\pm»0.3 «\\mu»m"],
  ["式\n$$\na\n=\n- b\n$$\n其中", '式<div class="formula">«a=- b»</div>其中'],
  ["$5 and $6", "$5 and $6"],
  ["价格$5和$6，即5$和6$", "价格$5和$6，即5$和6$"],
  ["$HOME/$USER, \\$x\\$, `$y$`", "$HOME/$USER, $x$, <code>$y$</code>"],
  ["见\\[12\\]", "见[12]"],
  ["**粗体**紧跟中文", "<strong>粗体</strong>紧跟中文"],
  ["**注意：**权重，**结论。**Next", "<strong>注意：</strong>权重，<strong>结论。</strong>Next"],
  ["称**“显著”**的与**(a)**项", "称<strong>“显著”</strong>的与<strong>(a)</strong>项"],
  ["甲，**乙**，*丙*", '甲，<strong>乙</strong>，<em lang="zh">丙</em>'],
  ["***丁。***戊 (*wù*)", '<em lang="zh"><strong>丁。</strong></em>戊 (<em>wù</em>)'],
  ["3~5 天，6~8 天，~~删~~", "3~5 天，6~8 天，<del>删</del>"],
  ["见https://a.org/x的说明。", '见<a href="https://a.org/x">https://a.org/x</a>的说明。'],
  ["[1]: 周岚.空间依赖", "[1]: 周岚.空间依赖"],
  ["死亡逾五千人。[^1] 而 [^0-9] 是模式", "死亡逾五千人。<sup>1</sup> 而 [^0-9] 是模式"],
  ["[^注2]: 《奉天公报》\n[^3]: 见[^2]: 表", "<sup>注2</sup> 《奉天公报》<br><sup>3</sup> 见<sup>2</sup>: 表"],
  ["List<T> 与<sub>2</sub><br>", "List&lt;T&gt; 与<sub>2</sub><br>"],
  ["cd <path> 后改 <title>，若 a<b and c>d", "cd &lt;path&gt; 后改 &lt;title&gt;，若 a&lt;b and c&gt;d"],
  ["<p 值> 与 <t 值>", "&lt;p 值&gt; 与 &lt;t 值&gt;"],
  ["<think>\n**想**\n</think>", "&lt;think&gt;<br><strong>想</strong><br>&lt;/think&gt;"],
  ["<div><title>甲</div>", "<div>&lt;title>甲</div>"],
  ['<svg width="9">\n\n    <text>*甲*</text>\n</svg>', '<svg width="9">    <text>*甲*</text></svg>'],
  ["[草稿](draft.md) [x](javascript:alert(1))", '<a href="draft.md">草稿</a> x']
] as const)("%j is converted", async ([text, html]) => {
  expect(await read(text)).toBe(html)
})

test("a formula's bars don't split table cells, and only columns of figures are right-aligned", async () => {
  // The bars in $|t|>2$ must stay inside one cell. The last column is right-aligned although one
  // of its cells is only a dash; the first is not, although it holds 1 and 2.
  const html = await read("|a|b|c|\n|-|-|-|\n|1|$|t|>2$|−0.84***|\n|2|$5|—|")
  expect(html).toContain('<td>1</td><td>«|t|&gt;2»</td><td align="right">−0.84***</td>')
})

// An open mark is either closed or taken away. "See **bold*" has half of its closer, so one star
// is added, and a bare "See **" loses its mark because nothing follows. A link with a cut address
// keeps its label, but an image vanishes. Stars and dollars that open nothing, as in "2 * 3" or
// "$5", stay as they are.
test.for([
  ["See **bo", "See **bo**"],
  ["See **bold*", "See **bold**"],
  ["See **", "See "],
  ["中**粗 *斜 ", "中**粗 *斜***"],
  ["2 * 3, a*b, snake_case", "2 * 3, a*b, snake_case"],
  ["- **a\n- b", "- **a\n- b"],
  ["用 `a**b", "用 `a**b`"],
  ["见[主页](https://exa", "见主页"],
  ["图![残差](https://exa", "图"],
  ["模型[@a1b", "模型"],
  ["模型【@a1b2c3，第", "模型"],
  ["$a_1*b_2$ 与 **c", "$a_1*b_2$ 与 **c**"],
  ["系数 $\\rho_{", "系数 "],
  ["式\n$$\na\n- b", "式\n"],
  ["只要 $5 而已", "只要 $5 而已"],
  ["如下\n-", "如下"],
  ["| 模型 | AIC |\n|--", "| 模型 | AIC |\n|-|-|"],
  ["- a\n  ```py\n  x = a **b", "- a\n  ```py\n  x = a **b"]
] as const)("the unfinished %j is completed to %j", ([text, healed]) => {
  expect(heal(text)).toBe(healed)
})

function stream(text: string, step: number) {
  let cut: ProjectionState | undefined
  // Stops short of the full length, which the last call adds: ten characters in steps of 7 are cut
  // at 7 and then at 10. The state stays live, so callers end the stream themselves.
  for (let end = step; end < text.length; end += step) cut = project(cut, text.slice(0, end), true)
  return project(cut, text, true)
}

test.for([
  ["everything", sampleAnswer],
  ["a list whose next number arrives late", "前\n\n1. a\n\n2. b\n\n3. c\n\n后"],
  ["a formula with blank lines", "前\n\n$$\na\n\nb\n\nc\n\nd\n$$\n\n后"],
  ["fences in a fence", "````md\n```js\nx\n```\n````\n\n  ~~~\n  y\n  ~~~\n后"],
  ["a repeated definition and CR LF", "\r\n[a]\r\n\r\n[a]: https://a.org\r\n[a]: https://b.org\r\n\r\n后\r\n\r\n[a]"]
] as const)("%s, arriving in pieces, converts like the whole text", async ([, text]) => {
  // Steps of 1 cut inside every delimiter and between CR and LF; steps of 7 let several characters
  // arrive together.
  for (const step of [1, 7]) {
    const { blocks } = project(stream(text, step), text, false)
    // The raw parts must add up to the text, so nothing is lost or doubled at a cut. Only carriage
    // returns and leading blanks may go.
    expect(blocks.map(({ raw }) => raw).join("")).toBe(text.replaceAll("\r", "").trimStart())
    // The src of a code block lacks its fences, so its raw text is converted instead.
    const parts = await Promise.all(blocks.map(({ mode, raw, src }) => read(mode === "code" ? raw : src)))
    expect(parts.join("")).toBe(await read(text))
  }
})

test("finished blocks stay the same objects, unless a link definition arrives that they use", () => {
  const before = stream("甲\n\n[乙]\n\n丙\n\n丁\n\n戊", 1)
  const after = project(before, `${before.text}\n\n[乙]: https://a.org\n`, true)
  // The second block uses the new definition, and the last was still the open end of the text. The
  // other three must be identical objects, not just equal ones.
  expect(before.blocks.map((block, index) => block === after.blocks[index])).toEqual([true, false, true, true, false])
})

test("open code never shows the beginning of its closing fence, and is complete when the stream ends", () => {
  // The last two backticks may be the start of the closing fence, so src leaves them out.
  const open = stream("```py title\nx = 1\n``", 1)
  expect(open.blocks).toMatchObject([{ mode: "code", language: "py", src: "x = 1" }])
  expect(open.blocks[0]?.complete).toBeUndefined()
  expect(project(open, open.text, false).blocks).toMatchObject([{ src: "x = 1", complete: true }])
  // This text doesn't continue the old one, so nothing of the code block may remain.
  expect(project(open, "别的\n\n文字", false).blocks).toMatchObject([{ mode: "full", src: "别的\n\n文字" }])
})

test.for(["a long dump of %j without a line break is parsed in time", "a*b, ", "p<0.05, "])(
  "a dump of %j without a line break is read in time",
  async (entry) => {
    // Both entries give 180,000 characters: 36,000 times "a*b, " or 22,500 times "p<0.05, ". The
    // first is full of possible emphasis, the second of possible tags.
    const text = entry.repeat(180_000 / entry.length)
    const start = performance.now()
    project(undefined, text, true)
    await convertMarkdown(text)
    // The worker is replaced if it doesn't answer for that long.
    expect(performance.now() - start).toBeLessThan(10_000)
  }
)

// Each character of a formula, delimiters included, becomes one space of a fixed width, so "$c$"
// gives three. Line breaks stay. The test swaps these spaces for underscores to make them visible.
test.each([
  ["其中 $c$ 是光速", "其中 ___ 是光速"],
  ["由\n$$\na\n$$\n得 \\(b\\)", "由\n__\n_\n__\n得 _____"],
  ["式 $$\\frac{a}{", "式 ___________"],
  ["只要 $5，而 $6 太贵", "只要 $5，而 $6 太贵"]
])("until it is typeset, %j is shown as %j", (text, shown) =>
  expect(blankFormulas(text).replaceAll("\u2004", "_")).toBe(shown)
)

test("a draft has neither highlighted code nor typeset formulas", async () => {
  // The five characters of "$a<b$" become five such spaces, and formulas stays empty.
  const { html, formulas } = await convertMarkdown("若 $a<b$：\n\n```python\nprint(1)\n```", { isDraft: true })
  expect([html.replace(/\s*\n/g, ""), formulas]).toEqual([
    '<p>若 \u2004\u2004\u2004\u2004\u2004：</p><pre class="shiki Kestrune"><code class="language-python">print(1)</code></pre>',
    {}
  ])
})
