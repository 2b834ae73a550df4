import { expect, test } from "vitest"
import { adviseDebianPackage } from "#desktop/local/tex/debian-packages.ts"

const missing = (file: string) => `LaTeX Error: File \`${file}' not found.`

test.for([
  [missing("siunitx.sty"), true, /not found（.*apt-get install --no-install-recommends texlive-science）$/],
  [missing("IEEEtran.cls"), true, /texlive-publishers/],
  [missing("CJKnumb.sty"), true, /latex-cjk-common/],
  [
    "Package babel Error: Unknown option 'ngerman'. Either you misspelled it or the language definition file ngerman.ldf was not found.",
    true,
    /texlive-lang-german）$/
  ],
  ["Package fontenc Error: Encoding file `t2aenc.def' not found.", true, /texlive-lang-cyrillic/],
  ['Package fontspec Error: The font "texgyretermes-regular" cannot be found.', true, /fonts-texgyre）$/],
  [missing("siunitx.sty"), false, undefined],
  [missing("mythesis.cls"), true, undefined],
  [missing("science.png"), true, undefined]
] as const)("for %s with Debian %s, only a package that has the file is advised", ([message, isDebian, advice]) => {
  expect(adviseDebianPackage(message, isDebian)).toEqual(advice ? expect.stringMatching(advice) : message)
})
