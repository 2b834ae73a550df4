import { expect, test } from "vitest"
import { downloadNameOf } from "#desktop/host/session/file-name.ts"

const raw = (text: string) => Buffer.from(text).toString("latin1")

test.each([
  ["attachment; filename*=UTF-8''%E8%AE%BA%E6%96%87.pdf; filename=x.pdf", "论文.pdf"],
  [raw('attachment; filename="论文 &amp; 附录.pdf"'), "论文 &amp; 附录.pdf"],
  // GB18030
  ["attachment; filename=\xc2\xdb\xce\xc4.caj", "绿地.pdf"],
  ["attachment; filename=%C2%DB%CE%C4.caj; size=1", "绿地.pdf"],
  ['attachment; filename="../../.bashrc"', "_.._.bashrc"],
  ["", "绿地.pdf"]
])("%j names the file %s", (disposition, name) =>
  expect(downloadNameOf("https://a.cn/%E7%BB%BF%E5%9C%B0.pdf?x=1", disposition)).toBe(name)
)
