import { EventEmitter } from "node:events"
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { DownloadItem, WebContents } from "electron"
import { afterAll, expect, test } from "vitest"
import { downloadBrowserFile } from "#desktop/browser/automation/download.ts"
import { createDownloads } from "#desktop/browser/downloads/downloads.ts"

const root = mkdtempSync(join(tmpdir(), "下载-"))
afterAll(() => rmSync(root, { recursive: true, force: true }))
const LINK = "https://doi.org/10.1/a#abstract"
const WAY = ["https://doi.org/10.1/a", "https://a.com/link", "https://cdn.a.com/refs.bib"]

/** A fake of Electron's `DownloadItem`. */
function createItem(urls = WAY, name = "refs.bib", content = "@article{a}", received = 0) {
  const events = new EventEmitter()
  const item = Object.assign(events, {
    path: "",
    isCancelled: false,
    getURL: () => urls.at(-1),
    getURLChain: () => urls,
    getFilename: () => name,
    getContentDisposition: () => "",
    getMimeType: () => "",
    getReceivedBytes: () => received,
    getTotalBytes: () => 0,
    setSavePath: (path: string) => void (item.path = path),
    cancel: () => void (item.isCancelled = true),
    finish(state: string) {
      if (state === "completed") writeFileSync(item.path, content)
      events.emit("done", {}, state)
    }
  })
  return item
}

function open() {
  const downloads = createDownloads({ scratch: root, home: join(root, "home") }, () => {})
  const take = (item = createItem()) => {
    downloads.add(item as unknown as DownloadItem, undefined)
    return item
  }
  return { downloads, take }
}

test("a download is found by each address of its redirects, and is saved only when it is complete", async () => {
  const { downloads, take } = open()
  const since = Date.now()
  const item = take()
  for (const address of [LINK, ...WAY]) expect(downloads.find(address, since)?.status).toBe("downloading")
  expect(existsSync(join(root, "home/refs.bib"))).toBe(false)
  item.finish("completed")
  await expect.poll(() => downloads.find(LINK, since)?.status).toBe("completed")
  expect(readFileSync(downloads.find(LINK, since)!.path, "utf8")).toBe("@article{a}")
  expect([downloads.find(LINK, Date.now() + 1), downloads.find("https://doi.org/10.1/b", since)]).toEqual([
    undefined,
    undefined
  ])

  const begun = () => take(createItem(WAY, "refs.bib", "", 5))
  begun().finish("interrupted")
  // Without a "done" event, because the download could be resumed.
  begun().emit("updated", {}, "interrupted")
  const broken = { state: "failed", error: "The download was interrupted. Try again", path: "" }
  expect(downloads.recent().slice(0, 2)).toMatchObject([broken, broken])
  // The site has answered with an error, such as 404.
  take().finish("interrupted")
  expect(downloads.recent()[0]?.error).toBe("The site didn’t send the file: the link may be dead, or need a sign-in")
})

test("a paper with only a number as its name is saved as .pdf", async () => {
  const { downloads, take } = open()
  const pdf = `%PDF-1.7${" ".repeat(2000)}%%EOF`
  take(createItem(["https://a.org/pdf/2301.00001"], "2301.00001", pdf)).finish("completed")
  await expect.poll(() => downloads.recent()[0]).toMatchObject({ filename: "2301.00001.pdf", format: "pdf" })
  expect(existsSync(join(root, "home/2301.00001.pdf"))).toBe(true)
})

test("a download that starts after it was cancelled is not saved, but an immediate new attempt is", async () => {
  const { downloads, take } = open()
  downloads.cancel(LINK, Date.now())
  expect([take().isCancelled, take().isCancelled]).toEqual([true, false])

  const { downloads: later, take: takeLater } = open()
  later.cancel(LINK, Date.now())
  const page = { downloadURL: () => takeLater().finish("completed") } as unknown as WebContents
  const file = await downloadBrowserFile(page, LINK, AbortSignal.any([]), later)
  expect(file.status).toBe("completed")
})

test("a sixth parallel download is refused", () => {
  const { downloads, take } = open()
  expect(Array.from({ length: 6 }, () => take().isCancelled)).toEqual([false, false, false, false, false, true])
  expect(downloads.recent()[0]).toMatchObject({ state: "failed", error: expect.stringContaining("Too many downloads") })
})
