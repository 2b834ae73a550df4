/*
 * Runs the file context of a page against a started server, whose scripted model changes files
 * through its tools. The tests about changes first load a file and list folders, because a refresh
 * concerns only what was requested before. They then poll the page's state until it matches the
 * files on the server.
 */
import { createMemo } from "solid-js"
import { expect, test } from "vitest"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { startServer } from "#renderer/test/server.ts"
import { createSession, openPage, prompt } from "#renderer/test/state.tsx"

const files = { "a#b.md": "井号", "50%.txt": "百分号", "C#/x.md": "目录" }

/**
 * The memo follows the file, so a refresh reads it again instead of dropping its content.
 */
function usePage() {
  const file = useFile()
  const shown = createMemo(() => file.get("a#b.md")?.content?.content)
  return { file, shown }
}

test("files with URL characters in their names can be opened from the tree and found by searching", async () => {
  const { file } = await openPage(await startServer({ files }), usePage)
  await Promise.all([file.tree.list(""), file.tree.list("C#/")])
  // Looks one level into folders, which is enough for "C#/x.md".
  const nodes = file.tree.children("").flatMap((node) => (node.type === "file" ? node : file.tree.children(node.path)))
  for (const [path, content] of Object.entries(files)) {
    // Goes from the absolute path to a tab and back, where "#" and "%" must survive the URL
    // encoding.
    const opened = file.pathFromTab(file.tab(nodes.find((node) => node.path === path)?.absolute ?? "")) ?? ""
    await file.load(opened)
    expect(file.get(path)?.content?.content).toBe(content)
  }
  await expect.poll(() => file.searchFilesAndDirectories("C#")).toEqual(expect.arrayContaining(["C#/", "C#/x.md"]))
})

test("open files and listed folders show the agent's changes, also after a lost connection", async () => {
  const server = await startServer({ files })
  const { file, shown } = await openPage(server, usePage)
  await Promise.all([file.load("a#b.md"), file.tree.list("C#")])
  const seen = () => [shown(), ...file.tree.children("C#").map((node) => node.name)]
  async function write(content: string, added: string) {
    const call = (filePath: string) => ({ call: "write", with: { filePath, content } })
    await server.model.say({ call: "read", with: { filePath: "a#b.md" } }, call("a#b.md"), call(`C#/${added}`), "好了")
    await prompt(server, await createSession(server))
  }

  await write("二稿", "y.md")
  await expect.poll(seen).toEqual(["二稿", "x.md", "y.md"])
  // The next write happens while the page is cut off, so the page has to catch up after it is
  // connected again.
  await server.relay.cut()
  await write("三稿", "z.md")
  await server.relay.mend()
  await expect.poll(seen).toEqual(["三稿", "x.md", "y.md", "z.md"])
})

test("outside of a repository, open files are updated after a command, an undo and a redo", async () => {
  const server = await startServer({ files })
  const { file, shown } = await openPage(server, usePage)
  await Promise.all([file.load("a#b.md"), file.tree.list(""), file.tree.list("C#")])
  const has = (wanted: string) => file.tree.children("").some(({ name }) => name === wanted)
  const seen = () => [shown(), has("图.csv"), has("C#")]
  const command = "printf 二稿 > 'a#b.md'; printf 1 > 图.csv; rm -r 'C#'"
  const sessionID = await createSession(server)
  await server.model.say({ call: "bash", with: { command, description: "改" } }, "好了")
  await prompt(server, sessionID)
  await expect.poll(seen).toEqual(["二稿", true, false])
  const reads = (await server.relay.requests()).filter(({ url }) => url.includes("/file/content"))
  // One read comes from load() and one from the refresh after the answer. A refresh for
  // "session.diff" during the answer would add a third.
  expect(reads).toHaveLength(2)

  const { data: messages } = await server.client.session.messages({ sessionID })
  // Going back to the first message undoes the whole command, so the deleted folder has to return
  // too.
  await server.client.session.revert({ sessionID, messageID: messages[0]!.info.id })
  await expect.poll(seen).toEqual(["井号", false, true])
  await server.client.session.unrevert({ sessionID })
  await expect.poll(seen).toEqual(["二稿", true, false])
  // The deleted folder was listed before, so refreshing it must not end in an error toast.
  expect(toasts().flatMap(({ options }) => (options().variant === "error" ? options().description : []))).toEqual([])
})
