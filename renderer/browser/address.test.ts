import { expect, test } from "vitest"
import { browserTarget, readableAddress, restorableBrowserURL } from "#renderer/browser/address.ts"
import {
  adoptBrowser,
  browserScope,
  forgetBrowser,
  renewBrowserScope,
  savedURL,
  saveURL
} from "#renderer/browser/browser-memory.ts"

const searchFor = (words: string) => `https://arxiv.org/search/?query=${encodeURIComponent(words)}&searchtype=all`

test.each([
  [" http://lib.a.edu.cn/论文 ", "http://lib.a.edu.cn/%E8%AE%BA%E6%96%87"],
  ["lib.a.edu.cn", "https://lib.a.edu.cn/"],
  ["www.CNKI.net/kns?q=1", "https://www.cnki.net/kns?q=1"],
  ["127.0.0.1:8080", "https://127.0.0.1:8080/"],
  ["localhost:8888/tree", "https://localhost:8888/tree"],
  ["绿地 降温", searchFor("绿地 降温")],
  ["Smith:2020", searchFor("Smith:2020")],
  ["v2.0", searchFor("v2.0")],
  ["https://li:secret@a.test/", searchFor("https://li:secret@a.test/")],
  ["javascript:alert(1)", searchFor("javascript:alert(1)")]
])("%j in the address bar leads to %s", (typed, address) => expect(browserTarget(typed)).toBe(address))

test.each([
  ["https://a.test/%E8%AE%BA%E6%96%87?q=%E7%BB%BF%2525%26", "https://a.test/论文?q=绿%2525%26"],
  // Bytes in GB18030, and invisible characters: a line separator and a mark that reverses the text direction.
  ["https://a.test/%C2%DB%CE%C4", "https://a.test/%C2%DB%CE%C4"],
  ["https://a.test/%E2%80%A8%E2%80%AEx", "https://a.test/%E2%80%A8%E2%80%AEx"]
])("%s is shown as %s, which leads to the same page", (address, shown) => {
  expect(readableAddress(address)).toBe(shown)
  expect(browserTarget(shown)).toBe(address)
})

test.each([
  [undefined, undefined],
  ["about:blank", undefined],
  ["https://li:secret@a.test/", undefined],
  ["https://bar.cnki.net/bar/ErrorMsg.html?x=1", undefined],
  ["https://kns.cnki.net/verify/home?back=1", "https://kns.cnki.net/kns8s/defaultresult/index"],
  ["https://kns.cnki.net/kns8s/search?q=1", "https://kns.cnki.net/kns8s/search?q=1"]
])("a conversation that was left at %s comes back to %s", (left, address) =>
  expect(restorableBrowserURL(left)).toBe(address)
)

test("a new session takes over the browser of its draft, even after a reconnect, and never restores a verification page", () => {
  localStorage.clear()
  const draft = `draft-${crypto.randomUUID()}`
  adoptBrowser(draft, "ses_none")
  expect(browserScope("ses_none")).toBe("ses_none")

  saveURL(draft, "https://a.test/")
  saveURL(draft, "https://kns.cnki.net/verify/home")
  adoptBrowser(draft, "ses_1")
  expect([browserScope("ses_1"), savedURL("ses_1")]).toEqual([draft, "https://a.test/"])
  const renewed = renewBrowserScope(draft)
  adoptBrowser(draft, "ses_2")
  expect([browserScope("ses_2"), renewed]).toEqual([renewed, expect.stringMatching(/^recovery-[\da-f-]{36}$/)])
  expect([forgetBrowser("ses_none"), forgetBrowser("ses_2"), savedURL("ses_2")]).toEqual([
    [],
    [draft, renewed],
    undefined
  ])
})
