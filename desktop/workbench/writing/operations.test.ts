/*
 * Runs the handlers of writing requests against a local test cloud with a signed-in client. Most
 * of the tests compare two things: the result that a page gets, and the requests that reached the
 * cloud. A refusal is expected as a result with a code, not as an exception. The account and its
 * generation are stubs, so a test can change the account while a request is under way.
 */
import { afterEach, expect, test, vi } from "vitest"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { WritingCommand, WritingUpload } from "#common/bridge/writing.ts"
import { writingOperations } from "#desktop/workbench/writing/operations.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveWriting } from "#test/cloud/writing.ts"

afterEach(() => void vi.unstubAllEnvs())

const refused = (code: string) => ({ ok: false, code })
const [D, SESSION] = ["0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90", "ses_1"]

/**
 * Unwraps a successful result, and fails the test with the code of a refused one.
 */
function valueOf<Value>(result: DesktopResult<Value>) {
  if (!result.ok) throw new Error(result.code)
  return result.value
}

/**
 * Sets up a new cloud, client and page for each test. The tests hold it with `await using`, so the
 * cloud is disposed at the end of the test even if an expectation fails.
 */
async function openBridge() {
  const cloud = await openCloud()
  const client = await signedInClient(cloud)
  // The blank name makes the ticket test below fall back to the user ID.
  const account = { ...(await client.status()), name: "" }
  // Read anew through `adoption.generation`, so raising the number in a test acts as a change of
  // account.
  const user = { generation: 0 }
  const page = { id: "w", window: {} as never, folder: () => "" }
  const operations = writingOperations(
    Promise.resolve({
      client,
      sync: { ensure: async () => account, sharedSession: async () => cloud.session() },
      adoption: { current: () => account, generation: () => user.generation }
    })
  )
  const execute = (command: WritingCommand) => operations["quorvel.word.execute"](page, command)
  // Lists the requests in the order in which the cloud has recorded them, with the query only if
  // there is one.
  const routes = () =>
    cloud.requests.map(({ method, path, query }) => `${method} ${path}${query.size ? `?${query}` : ""}`)
  return { cloud, client, user, page, operations, execute, routes, [Symbol.asyncDispose]: cloud[Symbol.asyncDispose] }
}

// Ids and tokens must stay within one path segment. The slashes and the question mark in
// "a/../b?c" are encoded, and the percent signs of "%2e%2e" are encoded again, so decoding once
// gives back the literal text and not "..". The document has a content here because one without it
// doesn't go through the route table.
test.each<[WritingCommand, string]>([
  [
    { op: "documents", projectID: "a/b", includeArchived: true },
    "GET /writing/documents?limit=1000&project_id=a%2Fb&include_archived=true"
  ],
  [{ op: "documents" }, "GET /writing/documents?limit=1000"],
  [{ op: "join", token: "a/../b?c" }, "POST /writing/projects/join/a%2F..%2Fb%3Fc"],
  [
    { op: "removeCollaborator", projectID: "P", userID: "%2e%2e" },
    "DELETE /writing/projects/P/collaborators/%252e%252e"
  ],
  [
    { op: "evidence", documentID: "D", query: "热岛 & 绿地", tier: "web" },
    "GET /writing/documents/D/evidence/search?q=%E7%83%AD%E5%B2%9B+%26+%E7%BB%BF%E5%9C%B0&limit=30&tier=session"
  ],
  [{ op: "restoreVersion", documentID: "D", versionID: "7" }, "POST /writing/documents/D/versions/7/restore"],
  [{ op: "createDocument", title: "一", content: {} }, "POST /writing/documents"]
])("%j sends the request %s", async (command, route) => {
  await using desk = await openBridge()
  await desk.execute(command)
  expect(desk.routes()).toEqual([route])
})

test("unknown commands, and ids that would change the route, are not sent to the cloud", async () => {
  await using desk = await openBridge()
  const { execute, operations, page } = desk
  const ids = ["..", ".", "", undefined, 7, "\ud800"] as string[]
  const answers = await Promise.all([
    ...ids.map((userID) => execute({ op: "removeCollaborator", projectID: "P", userID })),
    ...ids.map((projectID) => execute({ op: "deleteProject", projectID })),
    execute({ op: "join", token: ".." }),
    operations["quorvel.word.file"](page, "a/b", "docx"),
    operations["quorvel.word.file"](page, D, "html" as never),
    operations["quorvel.word.collaboration"](page, "..")
  ])
  expect(answers).toEqual(answers.map(() => refused("invalid")))
  // "toString" is inherited by every ordinary object, so it would be found in the route table if
  // the lookup weren't limited to own properties.
  expect(await execute({ op: "toString" } as never)).toEqual(refused("unavailable"))
  expect(desk.routes()).toEqual([])
})

test.each([
  [409, "conflict"],
  [403, "permission"],
  [404, "missing"],
  [500, "unavailable"]
])("the status %i is reported as %s", async (status, code) => {
  await using desk = await openBridge()
  desk.cloud.answer("PATCH", "/writing/documents/{id}", () => new Response(null, { status }))
  expect(await desk.execute({ op: "patch", documentID: D, patch: { title: "二" } })).toEqual(refused(code))
})

test("if several documents are selected at once for a conversation, only the last one is sent to the cloud", async () => {
  await using desk = await openBridge()
  const writing = serveWriting(desk.cloud)
  const ids = ["一", "二", "三"].map((title) => writing.addDocument(title).id)
  const select = desk.operations["quorvel.word.select"]

  // The calls start in the same tick. By the time the first one may run, the third is already the
  // newest, so the first two are refused before they reach the client, and the cloud sees one
  // request.
  const answers = await Promise.all(ids.map((id) => select(desk.page, id, SESSION, "user-1")))
  expect(answers).toEqual([refused("superseded"), refused("superseded"), { ok: true, value: null }])
  expect(desk.routes()).toEqual([`GET /writing/documents/${ids[2]}`])
  expect(await desk.client.wordSelection(SESSION)).toBe(ids[2])

  // The page's account differs from the signed-in one, so this is refused before the selection is
  // touched.
  expect(await select(desk.page, ids[0], SESSION, "user-2")).toEqual(refused("login"))
  // The id is well formed, but no such document was added to the cloud. The conversation has no
  // selection afterwards.
  expect(await select(desk.page, D, SESSION, "user-1")).toEqual(refused("missing"))
  // The account's own selection hasn't changed.
  expect([await desk.client.wordSelection(SESSION), await desk.client.writingSelection()]).toEqual([
    undefined,
    undefined
  ])
  // Without a conversation, the account's own selection is written, and the conversation's stays
  // empty.
  valueOf(await select(desk.page, ids[0]))
  expect([await desk.client.wordSelection(SESSION), await desk.client.writingSelection()]).toEqual([undefined, ids[0]])
})

// Project "a" keeps its place from the first list but takes its name and role from the second. A
// shared project without any role, such as "c", counts as the viewer's.
test("a project in both lists is returned once, with the role of the shared one", async () => {
  await using desk = await openBridge()
  const lists = {
    projects: [{ id: "a", name: "甲" }, { id: "b" }],
    "shared-projects": [{ id: "c" }, { id: "a", name: "甲二", collaborate_role: "editor" }]
  }
  for (const [name, projects] of Object.entries(lists))
    desk.cloud.answer("GET", `/writing/${name}`, () => ({ projects }))
  expect(valueOf(await desk.execute({ op: "projects" }))).toEqual({
    projects: [
      { id: "a", name: "甲二", collaborate_role: "editor", my_role: "editor" },
      { id: "b", my_role: "owner" },
      { id: "c", my_role: "viewer" }
    ]
  })
})

test("a response without the expected list is an error, not an empty list", async () => {
  await using desk = await openBridge()
  for (const path of ["/writing/documents", "/writing/documents/{id}", "/writing/projects"])
    desk.cloud.answer("GET", path, () => ({ message: "维护中" }))
  const commands: WritingCommand[] = [{ op: "documents" }, { op: "document", documentID: D }, { op: "trashedProjects" }]
  // map also passes an index, which execute ignores because it takes only the command.
  const answers = await Promise.all(commands.map(desk.execute))
  expect(answers).toEqual(answers.map(() => refused("unavailable")))
})

const MIB = 1024 * 1024

// Each case has a file, its size in bytes, and the name and fields that the cloud should receive.
// Undefined stands for a refusal. An image of exactly 15 MiB passes, and one more byte doesn't.
test.each<[Partial<WritingUpload>, number, string | undefined]>([
  [{ name: "C:\\图\\热岛.PNG", image: true }, 15 * MIB, "热岛.PNG"],
  [{ name: "热岛.png", image: true }, 15 * MIB + 1, undefined],
  [{ name: "热岛.bmp", image: true }, 1, undefined],
  [{ name: "热岛.png" }, 1, undefined],
  [{ name: "初稿.md" }, 0, undefined],
  [{ name: "稿/初稿.md", projectID: "P" }, 1, "初稿.md P"]
])("%j of %i bytes is uploaded as %s", async (file, size, sent) => {
  await using desk = await openBridge()
  const forms: string[] = []
  for (const path of ["/writing/chat-images/upload", "/writing/documents/upload"])
    desk.cloud.answer("POST", path, async ({ form }) => {
      const { files, fields } = await form(200 * MIB)
      forms.push([files[0]?.name, ...fields.values()].join(" "))
      return {}
    })
  const answer = await desk.operations["quorvel.word.upload"](desk.page, {
    name: "",
    bytes: new Uint8Array(size),
    ...file
  })
  // The list of forms shows that a refused file was not sent at all, besides being answered with
  // "invalid".
  expect([answer.ok || answer.code, forms]).toEqual(sent ? [true, [sent]] : ["invalid", []])
})

test("a page gets a ticket for a shared text, or null if no server is configured", async () => {
  await using desk = await openBridge()
  vi.stubEnv("RZ_HOCUSPOCUS_URL", "")
  expect(await desk.operations["quorvel.word.collaboration"](desk.page, D)).toEqual({ ok: true, value: null })

  vi.stubEnv("RZ_HOCUSPOCUS_URL", "wss://collab.test")
  desk.cloud.answer("GET", "/writing/hocuspocus/auth", () => ({ role: "editor" }))
  desk.cloud.answer("GET", "/writing/documents/{id}/collab-identity", () => ({ color_idx: 3 }))
  // Neither the identity nor the account has a name here, so the user ID is used.
  expect(valueOf(await desk.operations["quorvel.word.collaboration"](desk.page, D))).toMatchObject({
    url: "wss://collab.test",
    userID: "user-1",
    name: "user-1",
    role: "editor",
    colorIndex: 3
  })
})

test("a request for one account is not executed for another one", async () => {
  await using desk = await openBridge()
  // Stands for a page whose account has changed: `folder` throws before the command is executed,
  // so no request is sent.
  const expired = () => {
    throw new Error("expired")
  }
  const answer = await desk.operations["quorvel.word.execute"](
    { ...desk.page, folder: expired },
    { op: "createProject", name: "一" }
  )
  expect([answer.ok, desk.routes()]).toEqual([false, []])

  // The generation changes while the cloud is answering. The list itself is valid, so the refusal
  // can only come from the account check after the response, which keeps one account's documents
  // from being delivered to another.
  desk.cloud.answer("GET", "/writing/documents", () => (desk.user.generation++, { documents: [] }))
  expect(await desk.execute({ op: "documents" })).toEqual(refused("account-changed"))
})
