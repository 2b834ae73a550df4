import { expect, test } from "vitest"
import { literalPatterns } from "#common/text/literal-pattern.ts"

const line = String.raw`见 \cite{zhou2020}、\citep[p. 5]{li2021} 和 \section*{方法}，$\alpha + \beta$，$x^2$，见 x^2`

test.each([
  String.raw`\cite{zhou2020}`,
  String.raw`\cite\{zhou\d+\}`,
  String.raw`\cite{.*2020|\label{.*2020`,
  String.raw`\citep[p. 5]{li2021}`,
  String.raw`\section*{方法}`,
  String.raw`$\alpha + \beta$`,
  "$x^2$",
  "见 x^2"
])("finds the commands of %s as they are written", (pattern) => {
  expect(line).not.toMatch(new RegExp(pattern))
  expect(literalPatterns(pattern).some((one) => new RegExp(one).test(line))).toBe(true)
})

test.each([
  String.raw`\\cite\{zhou`,
  String.raw`\d+ \w{3}`,
  String.raw`\bLSTM\b|\bdeep learning\b`,
  String.raw`\\\\cite`,
  "样本(量|数)",
  "^a$|(^b$)|(?:^c)|[^$^]d|\\$5",
  "a\\"
])("leaves %s as it is", (pattern) => expect(literalPatterns(pattern)).toEqual([]))
