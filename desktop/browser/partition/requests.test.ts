import type { Session } from "electron"
import { expect, test } from "vitest"
import { downloadPdfs } from "#desktop/browser/partition/requests.ts"

type Listener = (details: object, answer: (answer: object) => void) => void

test.each([
  ["application/pdf", "inline; filename=a.pdf", "attachment; filename=a.pdf"],
  ["application/pdf;charset=GBK", undefined, "attachment"],
  ["application/pdf", "inline; filename=\ufffd\ufffd.pdf", "attachment"],
  // Must not be changed: a file name in GB18030 would be lost.
  ["application/pdf", "attachment; filename=a.pdf", undefined],
  ["text/html", undefined, undefined]
])("the disposition of a %j response with %j becomes %j", (type, given, expected) => {
  const listeners: Listener[] = []
  const webRequest = { onHeadersReceived: (_filter: object, listener: Listener) => listeners.push(listener) }
  downloadPdfs({ webRequest } as unknown as Session)
  const responseHeaders = { "Content-Type": [type], ...(given && { "Content-Disposition": [given] }) }
  const answers: object[] = []
  listeners[0]!({ responseHeaders }, (answer) => answers.push(answer))
  const changed = { responseHeaders: { "content-type": [type], "content-disposition": [expected] } }
  expect(answers).toEqual([expected ? changed : {}])
})
