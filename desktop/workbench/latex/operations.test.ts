/*
 * Runs the LaTeX handlers against a test cloud, from the call of a page to the answer that it
 * gets. Each test that needs the handlers opens its own bridge with one signed-in user, one new
 * project and a scratch folder that stands for the place chosen in the save dialog. Tests steer
 * the user through a shared object, which the bridge reads again at each call, and can let the
 * cloud serve a PDF of their choice. They then check the answers, the requests that reached the
 * cloud and the files left in the folder.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { BrowserWindow } from "electron"
import { afterEach, expect, test, vi } from "vitest"
import type { DesktopResult } from "#common/bridge/result.ts"
import { recordOf } from "#common/json.ts"
import { projectOf } from "#desktop/cloud/latex/project.ts"
import { latexOperations } from "#desktop/workbench/latex/operations.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { scratchFolder } from "#test/scratch.ts"

// The address of the collaboration server is read from the environment at each call, so a stubbed
// value would otherwise reach later tests.
afterEach(() => void vi.unstubAllEnvs())

const UNAVAILABLE = { ok: false, code: "unavailable" }
const page = { id: "w", window: {} as BrowserWindow, folder: () => "" }

/**
 * Unwraps an answer that has to succeed. A failure ends the test with its code as the message.
 */
function valueOf<Value>(result: DesktopResult<Value>) {
  if (!result.ok) throw new Error(result.code)
  return result.value
}

async function openBridge(title = "论文") {
  const cloud = await openCloud()
  const client = await signedInClient(cloud)
  const account = { ...(await client.status()), name: "" }
  const session = cloud.session()
  const folder = scratchFolder()
  // Tests change this object while a request runs. A higher `generation` stands for a switch of
  // account, and `cancels` for a closed save dialog.
  const user = { generation: 0, cancels: false }

  const bridge = latexOperations(
    Promise.resolve({
      client,
      sync: { ensure: async () => account, sharedSession: async () => session },
      adoption: { current: () => account, generation: () => user.generation }
    }),
    {
      // Accepts the suggested name as it is, so the name of the file in the folder shows what the
      // export made of the title.
      showSaveDialog: async (_, { defaultPath = "" }) => ({
        canceled: user.cancels,
        filePath: join(folder, defaultPath)
      })
    }
  )
  const created = await bridge["quorvel.manageProject"](page, {
    product: "latex",
    action: "create",
    title,
    engine: "xelatex"
  })
  const { id } = projectOf(valueOf(created))
  // Creating the project has already sent requests. They are dropped, so that a test can expect an
  // empty list if its own calls send nothing.
  cloud.requests.length = 0

  // Reports one successful job whose PDF lies on the same cloud. The body comes from a function,
  // because a stream can be read only once and each download needs a new one.
  function servePdf(body: () => string | ReadableStream) {
    const jobs = [{ id: "j1", status: "success", pdf_url: `${cloud.url}/a.pdf` }]
    cloud.answer("GET", "/latex/projects/{id}/compile/status", () => jobs)
    cloud.answer("GET", "/a.pdf", () => new Response(body()), { isPublic: true })
  }
  // Passes on the cloud's disposal, so `await using desk` closes the cloud when a test ends, even
  // after a failed expectation.
  return { cloud, bridge, id, session, folder, user, servePdf, [Symbol.asyncDispose]: cloud[Symbol.asyncDispose] }
}

test("a file can be created, saved, renamed, deleted and restored", async () => {
  await using desk = await openBridge()
  const { bridge, id } = desk
  // Created with a backslash, but addressed with a slash from here on, which shows that the
  // handler normalizes the path.
  valueOf(await bridge["quorvel.latex.createFile"](page, id, "章节\\一.tex"))
  expect(valueOf(await bridge["quorvel.latex.save"](page, id, "章节/一.tex", "方法", 1))).toMatchObject({ version: 2 })
  // The save before raised the version from 1 to 2. Whoever still names version 1 is refused, both
  // here and in the rename that follows, so "方法" stays the content.
  expect((await bridge["quorvel.latex.save"](page, id, "章节/一.tex", "旧稿", 1)).ok).toBe(false)
  expect((await bridge["quorvel.latex.renameFile"](page, id, "章节/一.tex", "二.tex", 1)).ok).toBe(false)
  valueOf(await bridge["quorvel.latex.renameFile"](page, id, "章节/一.tex", "二.tex", 2))
  valueOf(await bridge["quorvel.latex.deleteFile"](page, id, "二.tex"))

  // The trash lists files by id, and restoring needs this id instead of the path.
  const [deleted] = recordOf(valueOf(await bridge["quorvel.latex.trash"](page, id, 0)))["files"] as [{ id: string }]
  valueOf(await bridge["quorvel.latex.restoreFile"](page, id, deleted.id))
  valueOf(await bridge["quorvel.latex.setMain"](page, id, "二.tex"))
  valueOf(await bridge["quorvel.latex.updateEngine"](page, id, "pdflatex"))
  valueOf(
    await bridge["quorvel.manageProject"](page, { product: "latex", action: "rename", projectID: id, title: "终稿" })
  )
  expect(valueOf(await bridge["quorvel.latex.read"](page, id, "二.tex"))).toMatchObject({ content: "方法" })
  expect(valueOf(await bridge["quorvel.latex.project"](page, id))).toMatchObject({
    title: "终稿",
    engine: "pdflatex",
    mainFile: "二.tex"
  })
})

test("invalid requests of a page are not sent to the cloud", async () => {
  await using desk = await openBridge()
  const { bridge, id } = desk
  // Each call breaks one rule, such as a path that leaves its folder, an id of dots, an unknown
  // action or a missing engine. The file id of 19 characters is one short of the minimum of 20.
  const answers = await Promise.all([
    bridge["quorvel.latex.select"](page, { projectID: id, path: "../../../../writing/me" }, "ses_1", "user-1"),
    bridge["quorvel.latex.select"](page, null, "ses_1", ""),
    bridge["quorvel.latex.renameFile"](page, id, "main.tex", "../x.tex", 1),
    bridge["quorvel.latex.createFile"](page, id, "a?.tex"),
    bridge["quorvel.latex.review"](page, id, "native-1", "compile" as never),
    bridge["quorvel.latex.exportProject"](page, id, "toString" as never),
    bridge["quorvel.latex.deleteProject"](page, "..", "user-1"),
    bridge["quorvel.latex.restoreFile"](page, id, ".."),
    bridge["quorvel.latex.cancelCompile"](page, id, ".."),
    bridge["quorvel.latex.log"](page, id, ".."),
    bridge["quorvel.latex.collaboration"](page, "a".repeat(19)),
    bridge["quorvel.manageProject"](page, { product: "latex", action: "create", title: "无引擎" }),
    bridge["quorvel.manageProject"](page, { product: "latex", action: "document", projectID: id, title: "文稿" })
  ])
  expect(answers).toEqual(answers.map(() => UNAVAILABLE))
  expect(desk.cloud.requests).toEqual([])
})

// Spaces around the address are removed. Unencrypted `ws:` is accepted for this computer only,
// since the token travels to that server.
test.each([
  [" wss://collab.test/x ", true],
  ["ws://127.0.0.1:9", true],
  ["ws://collab.test", false],
  ["", false]
])("a page gets the token for the collaboration server %j: %s", async (url, isGiven) => {
  await using desk = await openBridge()
  vi.stubEnv("RZ_HOCUSPOCUS_URL", url)
  const fileID = valueOf(await desk.bridge["quorvel.latex.files"](page, desk.id))[0]!.id
  const ticket = { url: url.trim(), token: desk.session.access_token, userID: "user-1", fileID }
  expect(await desk.bridge["quorvel.latex.collaboration"](page, fileID)).toEqual(
    isGiven ? { ok: true, value: ticket } : UNAVAILABLE
  )
})

test("a preview has to be a PDF of at most 32 MiB", async () => {
  await using desk = await openBridge()
  const sizeOf = async (body: string) => {
    desk.servePdf(() => body)
    const answer = await desk.bridge["quorvel.latex.pdf"](page, desk.id)
    return answer.ok && [answer.value.buffer.byteLength, answer.job]
  }
  // Padded with spaces to exactly the limit, so the single space added further down is the first
  // byte too many.
  const largest = "%PDF-".padEnd(32 * 1024 * 1024)
  expect(await sizeOf("%PDF-1")).toEqual([6, "j1"])
  expect(await sizeOf(largest)).toEqual([largest.length, "j1"])
  expect(await sizeOf(`${largest} `)).toBe(false)
  expect(await sizeOf("%PDF1")).toBe(false)
})

// In the third case "𠮷" is the hundredth code point though it takes two UTF-16 units, so only "野"
// is cut. In the last, 83 characters of 3 bytes make 249 bytes, and one more would exceed 250.
test.each([
  ["图/表: 初稿. ", "图_表_ 初稿.pdf"],
  ["...", "LaTeX.pdf"],
  ["a".repeat(99) + "𠮷野", `${"a".repeat(99)}𠮷.pdf`],
  ["论".repeat(100), `${"论".repeat(83)}.pdf`]
])("the project %j is exported as %j", async (title, name) => {
  await using desk = await openBridge(title)
  desk.servePdf(() => "%PDF-1")
  expect(valueOf(await desk.bridge["quorvel.latex.exportProject"](page, desk.id, "pdf"))).toEqual({ cancelled: false })
  expect(readdirSync(desk.folder)).toEqual([name])
  expect(readFileSync(join(desk.folder, name), "utf8")).toBe("%PDF-1")
})

// Apart from "cancelled", each name is also the error code that the page has to get.
test.each(["cancelled", "network", "account-changed"])(
  "an export that ends as %s doesn't change the existing file",
  async (end) => {
    await using desk = await openBridge()
    writeFileSync(join(desk.folder, "论文.pdf"), "旧")
    desk.user.cancels = end === "cancelled"
    desk.servePdf(() => ReadableStream.from(interrupted()))

    // Sends the start of a PDF and waits until a second file appears beside the old one, so the
    // interruption surely comes in the middle of writing. It then breaks the stream or switches
    // the account before the last byte. A cancelled export never gets this far.
    async function* interrupted() {
      yield Buffer.from("%PDF-")
      await vi.waitUntil(() => readdirSync(desk.folder).length > 1, 60_000)
      if (end === "network") throw new Error("The storage has gone")
      desk.user.generation++
      yield Buffer.from("1")
    }
    const answer = await desk.bridge["quorvel.latex.exportProject"](page, desk.id, "pdf")
    expect(answer).toEqual(desk.user.cancels ? { ok: true, value: { cancelled: true } } : { ok: false, code: end })
    // The partly written file has to be gone as well, not just the old one intact.
    expect(readdirSync(desk.folder)).toEqual(["论文.pdf"])
    expect(readFileSync(join(desk.folder, "论文.pdf"), "utf8")).toBe("旧")
  }
)
