import { expect, test } from "vitest"
import { readFormulaField } from "#common/document/formula/field.ts"

test.for([
  [String.raw`EQ \f(1,2)`, String.raw`$\frac{1}{2}$`],
  [String.raw`EQ \f(1,5;2) \* MERGEFORMAT`, String.raw`$\frac{1,5}{2}$`],
  [String.raw`eq \r(3,\f(x,2)+1)`, String.raw`$\sqrt[3]{\frac{x}{2}+1}$`],
  [String.raw`EQ \r(,2)`, String.raw`$\sqrt{2}$`],
  [String.raw`EQ \s\up5(2+)`, "^{2+}"],
  [String.raw`EQ \o(\s\up 5(2+),\s\do 2(4))`, "^{2+}_4"],
  [String.raw`EQ \i\su(i=1,n,x\s\do5(i))`, String.raw`$\sum_{i=1}^n x_i$`],
  [String.raw`EQ \b\lc\{(\a\al(x+y=1,x-y=2))`, String.raw`$\left\{\begin{matrix}x+y=1 \\ x-y=2\end{matrix}\right.$`],
  [String.raw`EQ \b\bc\[(\a\co2(1,2,3,4))`, String.raw`$\left[\begin{matrix}1 & 2 \\ 3 & 4\end{matrix}\right]$`],
  [String.raw`EQ \x\to(f(a\,b))`, String.raw`$\overline{f(a,b)}$`],
  [String.raw`EQ \o\ac(○,12)`, "⑫"],
  [String.raw`EQ \* jc2 \* "Font:宋体" \* hps10 \o\ad(\s\up 9(pin),拼)`, "拼"],
  ["EQ 1) 2", "1)2"],
  ["PAGE", undefined]
])("%s is %s", ([code, text]) => {
  expect(readFormulaField(code!)).toBe(text)
})

test("the code of a damaged field doesn't take hours", () => {
  expect(readFormulaField(`EQ ${String.raw`\a\aa`.repeat(100_000)}`)).toMatch(/^\$.*aa\$$/)
  expect(readFormulaField(`EQ ${String.raw`\* jc`.repeat(100_000)},`)).toMatch(/,$/)
})
