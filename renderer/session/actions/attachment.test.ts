/*
 * Checks which way `useAttachmentOpener` takes for an attachment: reveal, download, open outside
 * or refuse. Spies on the platform and on anchor clicks record the steps, so no real download or
 * browser is needed. Opening returns nothing to wait for, which is why the results are polled.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import type { FilePart } from "#common/records/message.ts"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import { useAttachmentOpener } from "#renderer/session/actions/attachment.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const local: ServerConnection = { type: "sidecar", variant: "base", http: { url: "http://127.0.0.1:4" } }

const part = { id: "prt_1", messageID: "msg_1", sessionID: "ses_1", type: "file", mime: "text/plain" } as const

test("an attachment from another computer is downloaded, since its path means another file here", async () => {
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {})
  // The toasts live in a shared module, so those left over would count in the next test.
  onTestFinished(() => (click.mockRestore(), toasts().forEach(({ id }) => dismissToast(id))))
  const revealPath = vi.fn(async () => true)
  const lab: ServerConnection = { type: "http", displayName: "实验室", http: local.http }
  const platform = createTestPlatform({ revealPath })
  const { value: open } = await mountValue(
    () =>
      useAttachmentOpener(
        () => lab,
        async () => ""
      ),
    { platform }
  )
  open({ ...part, url: "data:image/png;base64,AA==", filename: "/论文/图.png" })
  // Waiting here ties the click to the first attachment before the second one is opened.
  await expect.poll(() => click.mock.calls.length).toBe(1)
  open({ ...part, url: "file:///论文/稿.tex", filename: "稿.tex" })
  await expect
    .poll(() => toasts().map(({ options }) => options().description))
    .toEqual(["它在“实验室”上：/论文/稿.tex"])
  expect(revealPath).not.toHaveBeenCalled()
})

// Each row holds a URL, a file name and the steps expected in order. In the second, `100%.tex` has
// a percent sign that starts no valid escape and must survive decoding, while the slash before
// `C:` is dropped. In the last, parsing trims the space and lowercases the scheme, so the address
// is still recognized as a script and refused.
test.for([
  ["file:///%E8%AE%BA%E6%96%87/a%20b.tex?start=1", "a b.tex", ["reveal /论文/a b.tex"]],
  ["file:///C:/论文/100%.tex", "100%.tex", ["reveal C:/论文/100%.tex"]],
  ["file:///gone.tex", "gone.tex", ["reveal /gone.tex", "toast"]],
  ["data:image/png;base64,AA==", "D:\\gone\\图.png", ["reveal D:\\gone\\图.png", "download 图.png"]],
  ["data:image/png;base64,AA==", "", ["download attachment"]],
  ["", "笔记.md", ["load prt_1", "download 笔记.md"]],
  ["https://example.org/a.pdf", "a.pdf", ["open https://example.org/a.pdf"]],
  [" JavaScript:alert(1)", "a.pdf", ["toast"]]
] as const)("opening the attachment %s with the name %j", async ([url, filename, expected]) => {
  const done: string[] = []
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    done.push(`download ${this.download}`)
  })
  onTestFinished(() => (click.mockRestore(), toasts().forEach(({ id }) => dismissToast(id))))
  const platform = createTestPlatform({
    // A path containing `gone` answers false, like a file that isn't there, which makes the opener
    // go on to the URL.
    revealPath: async (path) => (done.push(`reveal ${path}`), !path.includes("gone")),
    openExternal: (address) => done.push(`open ${address}`)
  })
  const loadURL = async ({ id }: FilePart) => (done.push(`load ${id}`), "blob:http://127.0.0.1/1")
  const { value: open } = await mountValue(() => useAttachmentOpener(() => local, loadURL), { platform })
  open({ ...part, url, filename })
  // Toasts are appended after the recorded steps, so `toast` stands last in an expected list.
  await expect.poll(() => [...done, ...toasts().map(() => "toast")]).toEqual(expected)
})
