import { expect, onTestFinished, test, vi } from "vitest"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import { useAttachmentOpener } from "#renderer/session/actions/attachment.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const local: ServerConnection = { type: "sidecar", variant: "base", http: { url: "http://127.0.0.1:4" } }

test.for([
  ["file:///%E8%AE%BA%E6%96%87/a%20b.tex?start=1", "a b.tex", ["reveal /论文/a b.tex"]],
  ["file:///C:/论文/100%.tex", "100%.tex", ["reveal C:/论文/100%.tex"]],
  ["file:///gone.tex", "gone.tex", ["reveal /gone.tex", "toast"]],
  ["data:image/png;base64,AA==", "D:\\gone\\图.png", ["reveal D:\\gone\\图.png", "download 图.png"]],
  ["data:image/png;base64,AA==", "", ["download attachment"]],
  ["https://example.org/a.pdf", "a.pdf", ["open https://example.org/a.pdf"]],
  [" JavaScript:alert(1)", "a.pdf", ["toast"]]
] as const)("opening the attachment %s with the name %j", async ([url, filename, expected]) => {
  const done: string[] = []
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    done.push(`download ${this.download}`)
  })
  onTestFinished(() => (click.mockRestore(), toasts().forEach(({ id }) => dismissToast(id))))
  const platform = createTestPlatform({
    revealPath: async (path) => (done.push(`reveal ${path}`), !path.includes("gone")),
    openExternal: (address) => done.push(`open ${address}`)
  })
  const { value: open } = await mountValue(() => useAttachmentOpener(() => local), { platform })
  open({ url, filename })
  await expect.poll(() => [...done, ...toasts().map(() => "toast")]).toEqual(expected)
})
