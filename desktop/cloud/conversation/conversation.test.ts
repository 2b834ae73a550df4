/*
 * Checks what a conversation remembers: its LaTeX file, its Word document and its writing project.
 * Each test opens a cloud of its own, signs a client in and registers the answers that the backend
 * gives. A second client made from the same config stands for another process: it shares the
 * directory on disk but not the first one's maps. Where order matters, a test holds an answer back
 * or starts several calls at once.
 */
import { readdirSync } from "node:fs"
import { expect, test } from "vitest"
import { newClient, signedInClient, signIn } from "#test/cloud/client.ts"
import { type Cloud, openCloud } from "#test/cloud/cloud.ts"

/**
 * Both must be well-formed UUIDs, since `sessionProject` throws on anything else.
 */
const [P, Q] = ["0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90", "1c8e7a1f-6d2e-4d69-8e63-4a2e7b8c9da1"]
const file = (path: string) => ({ projectID: P, path })
const missing = () => new Response(null, { status: 404 })

/** Serves every file except "gone.tex". "slow.tex" is answered only after `release`. */
function serveFiles(cloud: Cloud) {
  const asked = Promise.withResolvers<void>()
  const released = Promise.withResolvers<void>()
  cloud.answer("GET", "/latex/projects/{id}/files/{*path}", async ({ params }) => {
    // `asked.resolve()` already runs while the array is built, so the test learns of the request
    // before the wait begins. Only `released` holds the answer back.
    if (params.path === "slow.tex") await Promise.all([asked.resolve(), released.promise])
    return params.path === "gone.tex" ? missing() : {}
  })
  return { asked: asked.promise, release: released.resolve }
}

test.each(["this process", "another process"])(
  "a later choice of %s wins over one that is verified last",
  async (who) => {
    await using cloud = await openCloud()
    const client = await signedInClient(cloud)
    // With the same client, its memory can tell which choice came later. With a second one, only
    // what both can see on disk can.
    const other = who === "this process" ? client : newClient(client.config)
    const slow = serveFiles(cloud)

    // Not awaited, because it can't finish before `release`.
    const earlier = client.latexSelection("ses_1", file("slow.tex"))
    // Makes sure that the first choice is already being verified when the second one starts.
    await slow.asked
    await other.latexSelection("ses_1", file("方法.tex"))
    slow.release()
    // An overtaken choice resolves to undefined instead of failing.
    expect(await earlier).toBeUndefined()
    expect(await client.latexSelection("ses_1")).toEqual(file("方法.tex"))
  }
)

test("the last of many simultaneous choices wins, and counts only for its conversation and account", async () => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  serveFiles(cloud)
  // `map` starts all five calls in the order of the array without waiting, so "c.tex" is the
  // latest choice whichever check ends first.
  await Promise.all(
    [file("a.tex"), null, file("b.tex"), null, file("c.tex")].map((next) => client.latexSelection("ses_1", next))
  )
  expect(await client.latexSelection("ses_2")).toBeUndefined()

  await client.adopt(signIn(cloud, { userID: "user-2" }))
  expect(await client.latexSelection("ses_1")).toBeUndefined()
  // The third argument names the account that the caller expects, which is no longer the one
  // signed in.
  await expect(client.latexSelection("ses_1", null, "user-1")).rejects.toThrow("Account changed")
  await client.adopt(signIn(cloud))
  // Switching accounts hid the choice but didn't delete it.
  expect(await client.latexSelection("ses_1")).toEqual(file("c.tex"))
})

test("a cleared choice leaves no file, and wins over an earlier one that is verified after it", async () => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  const other = newClient(client.config)
  const slow = serveFiles(cloud)
  const files = () => readdirSync(client.config.directory).filter((name) => name.includes("selection"))

  // Clearing something that was never chosen must neither fail nor leave a file.
  await client.wordSelection("ses_1", null)
  const earlier = client.latexSelection("ses_1", file("slow.tex"))
  await slow.asked
  await other.latexSelection("ses_1", null)
  slow.release()
  // The elements are evaluated from left to right, so the directory is listed only after both
  // choices have settled.
  expect([await earlier, await client.latexSelection("ses_1"), files()]).toEqual([undefined, undefined, []])
})

test("a failed choice keeps the previous LaTeX file, but clears the Word document", async () => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  serveFiles(cloud)
  // Only P exists as a document, so choosing Q below fails.
  cloud.answer("GET", "/writing/documents/{id}", ({ params }) => (params.id === P ? {} : missing()))
  await client.latexSelection("ses_1", file("a.tex"))
  expect(await client.wordSelection("ses_1", P)).toBe(P)

  await expect(client.latexSelection("ses_1", file("gone.tex"))).rejects.toThrow("404")
  await expect(client.wordSelection("ses_1", Q)).rejects.toThrow("404")
  expect([await client.latexSelection("ses_1"), await client.wordSelection("ses_1")]).toEqual([
    file("a.tex"),
    undefined
  ])
})

// Each row gives the answer to the check of the remembered project, and the project id expected in
// the second request.
test.each<[string, unknown, string | undefined]>([
  ["exists", { project: {} }, P],
  ["is archived", { project: { is_archived: true } }, undefined],
  ["is deleted", { project: { deleted_at: "now" } }, undefined],
  ["is forbidden", new Response(null, { status: 403 }), undefined]
])(
  "the second of two simultaneous documents gets the first one's project unless that %s",
  async (_, project, second) => {
    await using cloud = await openCloud()
    const client = await signedInClient(cloud)
    // The projects that the backend reports for the two new documents, in turn. If P can't be used
    // any more, the second request names no project and the answer brings Q, which the
    // conversation then remembers.
    const chosen = [P, second ?? Q]
    cloud.answer("GET", "/writing/projects/{id}", () => project)
    cloud.answer("POST", "/writing/documents", () => ({ document: { project_id: chosen.shift() } }))

    const input = { userID: "user-1", sessionID: "ses_1", title: "摘要", docType: "prose" }
    // The two clients share no memory, so the lock has to hold between them through the directory.
    await Promise.all([client, newClient(client.config)].map((each) => each.createSessionDocument(input)))
    const body = { title: "摘要", language: "zh", doc_type: "prose" }
    // `toEqual` ignores undefined properties, so `project_id: undefined` matches a body without
    // that field.
    expect(cloud.seen("POST", "/writing/documents").map((seen) => seen.body)).toEqual([
      body,
      { ...body, project_id: second }
    ])
    expect(await client.sessionProject("ses_1")).toBe(second ?? Q)
  }
)

test("a draft's project is handed over only to a session that has none", async () => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  await client.sessionProject("draft", P)
  await client.sessionProject("ses_2", Q)
  // "ses_2" keeps the project it already has, and "a/b" isn't a valid conversation id, so nothing
  // is stored for it and no error is raised.
  for (const to of ["ses_1", "ses_2", "a/b"]) await client.adoptSessionProject("draft", to, "user-1")
  expect(await Promise.all(["ses_1", "ses_2", "a/b"].map((id) => client.sessionProject(id)))).toEqual([P, Q, undefined])
})
